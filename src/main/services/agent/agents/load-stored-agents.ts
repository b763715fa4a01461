import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  type AgentConfiguration,
  AgentConfigurationSchema,
  DEFAULT_AGENT_ID,
} from "./agent-configuration.ts";
import type { AgentRow } from "./agent-row.ts";
import type { AgentStorage } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.registry");

/** The default agent, and every other one that inherits nothing from it. A damaged one doesn't keep the others back. */
export async function loadStoredAgents(storage: AgentStorage): Promise<AgentConfiguration[]> {
  const defaultRow = await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
  const defaultAgent = AgentConfigurationSchema.parse(await storage.toConfiguration(defaultRow));
  await storage.refreshCopiedInstructions();
  const rows = await storage.listAgents();
  const others = rows.filter((row) => row.id !== DEFAULT_AGENT_ID && !isHeir(row));
  const configs = await Promise.all(others.map((row) => readUnlessDamaged(storage, row)));
  return [defaultAgent, ...configs.filter((config) => config !== undefined)];
}

// These are read with what they inherit, once somebody needs them.
function isHeir({ id, model, instructions }: AgentRow): boolean {
  return model === null || (instructions === null && isConnectionAgentId(id));
}

async function readUnlessDamaged(
  storage: AgentStorage,
  row: AgentRow,
): Promise<AgentConfiguration | undefined> {
  try {
    return AgentConfigurationSchema.parse(await storage.toConfiguration(row));
  } catch (error) {
    logger.warn("A damaged agent is left out", { agentId: row.id, error: messageOf(error) });
    return undefined;
  }
}
