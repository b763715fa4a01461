import { z } from "zod";
import { ProjectEventType } from "../../../../../shared/channels/projects.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AgentRegistry } from "./agent-registry.ts";

type Subscribe = (eventType: string, handler: (data: unknown) => Promise<void>) => unknown;
type ProjectAgents = Pick<AgentRegistry, "removeProjectAgentById" | "getOrCreateProjectAgent">;

interface ProjectChange {
  readonly schema: z.ZodType<{ agentId?: string | undefined }>;
  /** Silent without it. */
  readonly malformed?: string;
  readonly done: string;
  readonly failed: string;
}

const agentId = z.string().optional();
const id = z.union([z.string(), z.number()]);

const CHANGES: Readonly<Record<string, ProjectChange>> = {
  [ProjectEventType.CREATED]: {
    schema: z.object({ agentId, vaultId: z.string(), project: z.object({ _id: id, name: z.string() }) }),
    malformed: "Malformed project:created event",
    done: "Project agent registered in AgentRegistry",
    failed: "Failed to register project agent",
  },
  [ProjectEventType.UNARCHIVED]: {
    schema: z.object({ agentId }),
    malformed: "Malformed project:unarchived event",
    done: "Project agent re-registered after unarchive",
    failed: "Failed to re-register project agent after unarchive",
  },
  [ProjectEventType.UPDATED]: {
    schema: z.object({ agentId, projectId: id, updates: z.looseObject({}) }),
    done: "Project agent refreshed in AgentRegistry after rename",
    failed: "Failed to refresh project agent after rename",
  },
};
const ArchivedSchema = z.object({ agentId, projectId: id, vaultId: z.string() });

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/** Keeps the agents that are ready to run in step with their projects. Nobody is read before agents are needed at all. */
export function subscribeToProjectEvents(
  subscribe: Subscribe,
  findRegistry: () => Promise<ProjectAgents | undefined>,
  onCreated: (agentId: string) => Promise<void>,
): void {
  subscribe(ProjectEventType.ARCHIVED, async (data) => {
    const archived = ArchivedSchema.safeParse(data);
    if (!archived.success) return logger.warn("Malformed project:archived event");
    if (!archived.data.agentId) return;
    (await findRegistry())?.removeProjectAgentById(archived.data.agentId);
    logger.info("Project agent removed from AgentRegistry", { agentId: archived.data.agentId });
  });
  for (const [eventType, { schema, malformed, done, failed }] of Object.entries(CHANGES)) {
    subscribe(eventType, async (data) => {
      const change = schema.safeParse(data);
      if (!change.success && malformed) logger.warn(malformed);
      const changedId = change.data?.agentId;
      if (changedId && eventType === ProjectEventType.CREATED) await onCreated(changedId);
      const registry = changedId && (await findRegistry());
      if (!registry) return;
      try {
        await registerProjectAgent(registry, changedId);
        logger.info(done, { agentId: changedId });
      } catch (error) {
        logger.warn(failed, { agentId: changedId, error: messageOf(error) });
      }
    });
  }
}

async function registerProjectAgent(registry: ProjectAgents, agentId: string): Promise<void> {
  registry.removeProjectAgentById(agentId);
  const project = parseProjectAgentId(agentId);
  if (project) await registry.getOrCreateProjectAgent(project);
}
