/*
 * Separates the tool calls in a model's raw completion from the text meant for the user. Both
 * functions take the same completion and work independently: calls are read from closed blocks
 * only, while stripping also removes a block that was cut off before its end.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import { parseGemmaToolArguments } from "./parse-gemma-tool-arguments.ts";

export interface ParsedGemmaToolCall {
  /** Unique within one answer only. */
  readonly toolCallId: string;
  readonly toolName: string;
  readonly input: PlainRecord;
  /** What the model wrote. */
  readonly raw: string;
}

const BLOCKS = /<\|tool_call>(.*?)<tool_call\|>/gs;
// The last one may have been cut off.
const CALLS_AND_THOUGHTS = /<\|(tool_call|channel)>.*?(?:<\1\|>|$)/gs;
/**
 * "call:get_weather{city:1}" gives the name "get_weather" and the rest "{city:1}". Without a rest,
 * the arguments become an empty object.
 */
const CALL = /^call:([A-Za-z_][\w.-]*)(.*)$/s;

export function parseGemmaToolCalls(completion: string): ParsedGemmaToolCall[] {
  const calls = [...completion.matchAll(BLOCKS)].map(([, inner = ""]) => inner.trim());
  return calls
    .filter((raw) => raw.startsWith("call:"))
    .map((raw, index) => {
      // A block such as "call:{}" has no name, and then the whole parse fails instead of skipping
      // that call.
      const [, toolName, rest = ""] = CALL.exec(raw) ?? [];
      if (!toolName) throw new Error(`LOCAL_GEMMA_TOOL_PARSE_ERROR: malformed tool call: ${raw}`);
      return {
        toolCallId: `local-gemma-tool-${index + 1}`,
        toolName,
        input: parseGemmaToolArguments(rest),
        raw,
      };
    });
}

/** What the model says to the user. */
export function stripGemmaToolMarkup(completion: string): string {
  return completion
    .replace(CALLS_AND_THOUGHTS, "")
    .replace(/<\|tool_response\|?>|<tool_response\|>/g, "")
    .trim();
}
