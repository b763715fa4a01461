/*
 * Describes what a tool call gives back to an AI client, and builds the error form of it.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";

export interface McpTextContent {
  readonly type: "text";
  readonly text: string;
}

/** What an AI client gets back from a tool. */
export interface McpToolResult {
  readonly content: readonly (McpTextContent | PlainRecord)[];
  readonly structuredContent?: PlainRecord;
  readonly _meta?: PlainRecord;
  readonly isError?: true;
}

/**
 * `isError` is either true or absent, so a success simply leaves it out.
 */
export function toErrorResult(text: string): McpToolResult {
  return { content: [{ type: "text", text }], isError: true };
}
