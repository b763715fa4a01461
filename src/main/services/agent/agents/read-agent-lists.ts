/*
 * Turns the JSON columns of an agent's row into the part of its configuration that names tools,
 * workflows and autonomy memory.
 */
import { z } from "zod";
import { AutonomyMemorySchema } from "../../../database/context/autonomy-memory.ts";
import type { AgentConfiguration } from "./agent-configuration.ts";
import { type AgentRow, parseColumn } from "./agent-row.ts";

const IdsSchema = z.array(z.string());

/** What an agent's row keeps as JSON. Whatever is damaged counts as empty. */
export function readAgentLists(
  row: AgentRow,
): Pick<AgentConfiguration, "toolIds" | "searchableToolIds" | "workflowIds" | "autonomyMemory"> {
  // Without a usable value the key is left out of the result altogether, whereas each of the id
  // lists falls back to an empty array.
  const autonomyMemory = parseColumn(row, "autonomy_memory", AutonomyMemorySchema);
  return {
    toolIds: parseColumn(row, "tool_ids", IdsSchema) ?? [],
    searchableToolIds: parseColumn(row, "searchable_tool_ids", IdsSchema) ?? [],
    workflowIds: parseColumn(row, "workflow_ids", IdsSchema) ?? [],
    ...(autonomyMemory && { autonomyMemory }),
  };
}
