/*
 * Turns an agent's tools into the set that the AI library expects, keyed by tool id, so of two
 * tools with one id the later wins.
 */
import { jsonSchema, type ToolSet } from "ai";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { AgentTool } from "../agents/resolved-agent.ts";

/** An agent's own tools for the model of one run. The policies that guard them learn who calls. */
export function toModelTools(
  tools: readonly AgentTool[],
  { actorId, type, trustLevel, capabilities }: ExecutionContext,
  executionId: string | undefined,
): ToolSet {
  // One map serves all calls of these tools, so a value that a tool sets in it is seen by later
  // calls.
  const requestContext = new Map<string, unknown>([
    ["executionId", executionId],
    ["agentId", actorId],
    ["actorType", type],
    ["trustLevel", trustLevel],
    ["allowedVaults", capabilities.data.allowedVaults],
  ]);
  return Object.fromEntries(
    tools.map((tool) => [
      tool.id,
      {
        description: tool.description,
        inputSchema: jsonSchema(tool.inputSchema as Parameters<typeof jsonSchema>[0]),
        execute: (input: unknown) => tool.execute(input, { requestContext }),
      },
    ]),
  );
}
