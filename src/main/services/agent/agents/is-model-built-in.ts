import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";

/** Whether an agent works with the model that the application comes with, since nobody has chosen one for it. */
export function isModelBuiltIn({
  id,
  model,
  inheritsModel = id === DEFAULT_AGENT_ID,
}: Pick<AgentConfiguration, "id" | "model" | "inheritsModel">): boolean {
  return inheritsModel && model === DEFAULT_SYSTEM_AGENT.model;
}
