import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";

/** Whether an agent has no model of its own, but the default agent's. */
export const sharesDefaultModel = ({
  id,
  inheritsModel = id === DEFAULT_AGENT_ID,
}: Pick<AgentConfiguration, "id" | "inheritsModel">): boolean => inheritsModel;

/** Whether an agent works with the model that the application comes with, since nobody has chosen one for it. */
export const isModelBuiltIn = (agent: Pick<AgentConfiguration, "id" | "model" | "inheritsModel">): boolean =>
  sharesDefaultModel(agent) && agent.model === BUILT_IN_MODEL_ID;
