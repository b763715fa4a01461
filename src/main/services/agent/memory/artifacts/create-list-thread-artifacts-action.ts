import { z } from "zod";
import { ThreadArtifactSchema } from "../../../../../../shared/agent/thread-artifact.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../../database/database-infrastructure.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../../action-registry/gates/acts-for-an-agent.ts";
import { EVENT_STORE_DATABASE } from "../../../event-store/start-event-store.ts";
import { mayReadThreadArtifacts } from "./may-read-thread-artifacts.ts";
import { toArtifactFacts } from "./to-artifact-facts.ts";

export interface ThreadArtifactSource {
  readonly dbInfra: Pick<DatabaseInfrastructure, "connectionManager">;
  readonly openMemory: () => Promise<QueryConnection>;
}

export function createListThreadArtifactsAction({
  dbInfra: { connectionManager },
  openMemory,
}: ThreadArtifactSource): ActionDefinition {
  return defineAction({
    id: "agent.threadArtifacts.list",
    name: "List Thread Artifacts",
    description:
      "List normalized chat-visible artifacts for an agent thread, including user-relevant tool calls, warnings, errors, HITL prompts, usage, reasoning, citations, and system notices",
    domain: "agent",
    isQuery: true,
    inputSchema: z.object({ threadId: z.string().min(1) }),
    outputSchema: z.object({ artifacts: z.array(ThreadArtifactSchema) }),
    sideEffectClass: "read",
    vaultScoped: true,
    idempotent: true,
    dataScope: { kind: "custom" },
    tags: ["ai", "thread-management", "artifacts"],
    execute: async ({ threadId }, invocation) => {
      const { datastoreScope } = invocation.ctx.capabilities.data;
      if (datastoreScope?.threadId && datastoreScope.threadId !== threadId) return { artifacts: [] };
      const { ThreadManager } = await import("../threads/thread-manager.ts");
      const memory = await openMemory();
      const thread = await new ThreadManager(memory).get(threadId);
      if (!thread) throw new Error(`Thread ${threadId} not found`);
      if (!mayReadThreadArtifacts(thread, invocation)) return { artifacts: [] };
      const { readThreadArtifacts } = await import("./read-thread-artifacts.ts");
      const artifacts = await readThreadArtifacts({
        threadId,
        memoryPath: memory.raw.name,
        jobsPath: connectionManager.getDatabasePath("jobs.db"),
        eventStorePath: connectionManager.getDatabasePath(EVENT_STORE_DATABASE),
      });
      const { ctx, surface } = invocation;
      return { artifacts: actsForAnAgent(ctx.type, surface) ? artifacts.map(toArtifactFacts) : artifacts };
    },
    // The receipt would keep a copy of the conversation.
    sanitizeOutputForReceipt: ({ artifacts }) => ({ count: artifacts.length }),
  });
}
