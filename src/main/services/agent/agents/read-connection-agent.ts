/*
 * Resolves the agent that belongs to one vault's connection and fills the gaps in its row from the
 * default agent. The row is found by an id derived from the vault, or inserted if there is none,
 * then completed in memory and handed to the storage to become a configuration.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { toConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import type { AgentStorage } from "./agent-storage.ts";

export interface ConnectionOfAgent {
  readonly vaultId: string;
  readonly ownerId?: string | null;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.registry");

/**
 * With the default agent's model and instructions, unless the connection has its own. They are never written to its row,
 * which is created at the first connection: so later changes of the default agent reach it.
 */
export async function readConnectionAgent(
  storage: AgentStorage | undefined,
  { vaultId, ownerId = null }: ConnectionOfAgent,
): Promise<AgentConfiguration> {
  const id = toConnectionAgentId(vaultId);
  if (!storage) {
    throw new Error(`AgentRegistry has no storage configured; cannot resolve connection agent '${id}'`);
  }
  const row =
    (await storage.getAgent(id)) ??
    (await storage.insertConnectionAgent({ id, name: "Terminal Connection Agent", vaultId, ownerId }));
  // Read from the row before the gaps are filled, since a null column is the only sign of
  // inheritance.
  const inheritedModel = row.model === null;
  const inheritedInstructions = row.instructions === null;
  // With both columns set, the default agent is not queried at all.
  const heritage = inheritedModel || inheritedInstructions ? await storage.getAgent(DEFAULT_AGENT_ID) : null;
  const model = row.model ?? heritage?.model;
  // An empty string in the row ends here too: ?? passes over null and undefined only, so the
  // default agent's model is not taken for it.
  if (!model) {
    throw new Error(
      `connection agent '${id}' has NULL model and vault-default agent ('${DEFAULT_AGENT_ID}') is missing or has no model to inherit`,
    );
  }
  const instructions = row.instructions ?? heritage?.instructions ?? null;
  const inherited = { inheritedModel, inheritedInstructions };
  logger.info("Connection agent resolved from DB", { agentId: id, vaultId, ...inherited });
  const config = await storage.toConfiguration({ ...row, model, instructions });
  return { ...config, inheritsModel: inheritedModel };
}
