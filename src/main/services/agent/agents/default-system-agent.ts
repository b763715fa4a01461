import { BUILT_IN_MODEL_ID } from "../../../../../shared/models/static-models.ts";
import {
  type AgentConfiguration,
  DEFAULT_AGENT_ID,
  DEFAULT_MEMORY_CONFIG,
  INTERNAL_MODEL_TARGET,
} from "./agent-configuration.ts";
import { DEFAULT_SYSTEM_PROMPT } from "./default-system-prompt.ts";

const builtAt = Date.now();

/** Who answers unless another agent was chosen. It has every action of the application as a tool. */
export const DEFAULT_SYSTEM_AGENT: AgentConfiguration = {
  id: DEFAULT_AGENT_ID,
  name: "Kestrune Assistant",
  description: "Your default AI assistant",
  instructions: DEFAULT_SYSTEM_PROMPT,
  model: BUILT_IN_MODEL_ID,
  toolIds: [],
  searchableToolIds: [],
  workflowIds: ["smart-sql-query-workflow-v2"],
  memoryConfig: DEFAULT_MEMORY_CONFIG,
  trustLevel: "trusted",
  executionTarget: INTERNAL_MODEL_TARGET,
  isSystem: true,
  isDefault: true,
  createdAt: builtAt,
  updatedAt: builtAt,
};
