import { jsonSchema, type Tool } from "ai";
import { isRecord } from "../../../../../../shared/values.ts";

/** Under this name a model searches for tools, whoever answers. */
export const TOOL_SEARCH_TOOL_NAME = "tool_search";

/** For models whose provider has no such search. Whoever runs the model answers its calls. */
export const PORTABLE_TOOL_SEARCH: Tool = {
  description:
    "Search for further Kestrune tools by what you want to achieve. Tools that are found can be called from the next step on.",
  inputSchema: jsonSchema({
    type: "object",
    properties: {
      query: { type: "string", description: "What the tool should do, in a few words" },
      limit: { type: "number", description: "Maximum number of tools to load" },
    },
    required: ["query"],
    additionalProperties: false,
  }),
  // The tools themselves come with the next step. How they were found is for whoever looks into a run.
  toModelOutput: ({ output }) => ({ type: "json", value: { found: listFound(output) } }),
};

function listFound(output: unknown): string[] {
  const tools = isRecord(output) && Array.isArray(output.loadedTools) ? output.loadedTools : [];
  return tools.flatMap((tool) => (isRecord(tool) && typeof tool.toolName === "string" ? tool.toolName : []));
}
