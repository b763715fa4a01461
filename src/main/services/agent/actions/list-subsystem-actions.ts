import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { createNavigationActions } from "../../block-navigation/create-navigation-actions.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { createVaultActions } from "../../vault-query/create-vault-actions.ts";
import { createHydrationActions } from "../../vault-query/hydration/create-hydration-actions.ts";
import { REVERTS_NO_REPARSE } from "../../vault-query/reparse/create-revert-reparse-action.ts";
import { createReparseDispatcher } from "../../vault-query/reparse/reparse-dispatcher.ts";
import type { AgentRegistry } from "../agents/agent-registry.ts";
import type { AssistantHost } from "../assistant/assistant-host.ts";
import type { AttachmentActionDeps } from "../attachments/actions/attachment-action-deps.ts";
import { createAttachmentActions } from "../attachments/actions/create-attachment-actions.ts";
import type { FormerConversations } from "../forgetting/former-conversations.ts";
import { createMemoryCopyActions } from "../memory/actions/create-memory-copy-actions.ts";
import { createMemoryRecordActions } from "../memory/actions/create-memory-record-actions.ts";
import { createListThreadArtifactsAction } from "../memory/artifacts/create-list-thread-artifacts-action.ts";
import { createCompactContextAction } from "../memory/history/compaction/create-compact-context-action.ts";
import { listFormerVersions } from "../memory/threads/list-former-versions.ts";
import { createIntrospectionActions } from "../receipts/create-introspection-actions.ts";
import { createAgentActions } from "./create-agent-actions.ts";
import { createJudgeAction } from "./create-judge-action.ts";
import { publishClusterEvent } from "./publish-cluster-event.ts";

export interface SubsystemActionParts extends VaultActionParts {
  readonly eventBus: CentralEventBus;
  readonly host: AssistantHost;
  readonly attachments: AttachmentActionDeps;
  readonly workspaceActions: readonly ActionDefinition[];
  readonly getRegistry: () => Promise<AgentRegistry>;
  readonly traces: Pick<FormerConversations, "eraseLeftovers">;
}

/** What people, agents and programs outside can do with a vault and the assistant. */
export function listSubsystemActions(parts: SubsystemActionParts): ActionDefinition[] {
  const { eventBus, dbInfra, host } = parts;
  const openMemory = () => host.openMemory();
  return [
    ...createVaultActions({
      ...parts,
      publishClusterEvent: (payload) => publishClusterEvent(eventBus, payload),
      reparseDispatcher: createReparseDispatcher(findImports),
      revertReparseHandler: REVERTS_NO_REPARSE,
    }),
    ...createNavigationActions(parts),
    ...createHydrationActions(parts),
    ...createIntrospectionActions(dbInfra),
    createJudgeAction(parts),
    ...createMemoryRecordActions(
      async () => {
        const { DurableMemoryStore } = await import("../memory/records/durable-memory-store.ts");
        return new DurableMemoryStore(await openMemory());
      },
      async () => {
        const { overwriteDeletedTexts } = await import(
          "../../../database/overwriting/overwrite-deleted-texts.ts"
        );
        await overwriteDeletedTexts(dbInfra.connectionManager);
      },
    ),
    ...createMemoryCopyActions(
      async () => {
        const { MemoryManager } = await import("../memory/memory-manager.ts");
        return new MemoryManager(await openMemory());
      },
      () => parts.traces.eraseLeftovers(),
    ),
    ...createAttachmentActions(parts.attachments),
    ...parts.workspaceActions,
    ...createAgentActions(
      {
        handleStreamChat: async (...call) => (await host.open()).handleStreamChat(...call),
        handleExecuteWorkflow: async (...call) => (await host.open()).handleExecuteWorkflow(...call),
        handleCancelExecution: async (...call) => (await host.open()).handleCancelExecution(...call),
        handleClearMemory: async (...call) => (await host.open()).handleClearMemory(...call),
        handleCreateThread: async (...call) => (await host.open()).handleCreateThread(...call),
        findChatModel: async (...call) => (await host.open()).findChatModel(...call),
        findWorkflowModel: async (...call) => (await host.open()).findWorkflowModel(...call),
      },
      parts.attachments.runScopes,
      async (threadId) => listFormerVersions(await openMemory(), [threadId]).length,
    ),
    createCompactContextAction(async () => (await import("./open-compaction.ts")).openCompaction(parts)),
    createListThreadArtifactsAction({ dbInfra, openMemory }),
  ];
}

function findImports() {
  const imports = findService(ServiceTokens.ImportV2Subsystem);
  if (!imports) throw new Error("Imports are not available");
  return imports;
}
