import { jsonSchema, type Tool } from "ai";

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
};
