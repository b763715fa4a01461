/*
 * Looks up a project's agent by an id computed from vault and project, and turns its row into a
 * configuration. A missing row is an error and is not inserted, unlike for a connection's agent.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { toProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { ProjectAgentMissingError } from "../errors/agent-binding-errors.ts";
import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import type { AgentStorage } from "./agent-storage.ts";

export interface ProjectOfAgent {
  readonly vaultId: string;
  readonly projectId: number;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.registry");

/** With the default agent's model, unless the project has one of its own. Whoever creates a project creates the row. */
export async function readProjectAgent(
  storage: AgentStorage | undefined,
  { vaultId, projectId }: ProjectOfAgent,
): Promise<AgentConfiguration> {
  const id = toProjectAgentId(vaultId, projectId);
  // Each failure below has the same error type and agent id; only the diagnostic tells them apart.
  const missing = (diagnostic: string) => new ProjectAgentMissingError(id, diagnostic);
  if (!storage) throw missing("AgentRegistry has no storage configured; cannot resolve project agent row");
  const row = await storage.getProjectAgent(id);
  if (!row) {
    throw missing(`no agents row found for computed id '${id}' (vault=${vaultId}, project=${projectId})`);
  }
  // The default agent is read only if the project's own model is null. Instructions are not
  // inherited: a null there goes on to the configuration as it is.
  const model = row.model ?? (await storage.getAgent(DEFAULT_AGENT_ID))?.model;
  if (!model) {
    throw missing(
      `project agent row has NULL model and vault-default agent ('${DEFAULT_AGENT_ID}') is missing or has no model to inherit`,
    );
  }
  // Must look at the row, as the copy with the model filled in no longer shows where the model
  // came from.
  const inheritsModel = row.model === null;
  logger.info("Project agent resolved from DB", { agentId: id, projectId, inheritedModel: inheritsModel });
  return { ...(await storage.toConfiguration({ ...row, model })), inheritsModel };
}
