import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";

/** Whether an agent works with the model that the application comes with, since nobody has chosen one for it. */
export function isModelBuiltIn({
  id,
  model,
  inheritsModel = id === DEFAULT_AGENT_ID,
}: Pick<AgentConfiguration, "id" | "model" | "inheritsModel">): boolean {
  return inheritsModel && model === BUILT_IN_MODEL_ID;
}
