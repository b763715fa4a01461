import type { ToolModelMessage, ToolResultPart } from "ai";
import { TOOL_SEARCH_TOOL_NAME } from "../../../tools/search/tool-search-tool.ts";

/** Providers refuse the whole call where anything but tools answers a search for tools. */
export const canBeShortened = (part: ToolModelMessage["content"][number]): part is ToolResultPart =>
  part.type === "tool-result" && part.toolName !== TOOL_SEARCH_TOOL_NAME;
