import { recordOf } from "../values.ts";

/** By what importers call the blocks for what an assistant thought and what it did with its tools. */
export const TYPES_BESIDE_ANSWER = [
  "assistant_thinking",
  "assistant_tool_use",
  "assistant_tool_result",
  "assistant_token_budget",
  "thinking",
  "tool_use",
  "tool_result",
] as const;

/** Older answers hold the same as text between such tags. */
export const TAGS_BESIDE_ANSWER = [
  "thinking",
  "antThinking",
  "function_calls",
  "tool_use",
  "antArtifact",
  "artifact",
] as const;

const TYPES: ReadonlySet<unknown> = new Set(TYPES_BESIDE_ANSWER);
const TAG_NAMES = TAGS_BESIDE_ANSWER.join("|");
const SECTION = new RegExp(`^<(${TAG_NAMES})[ >].*</\\1>$`, "s");
const SECTIONS = new RegExp(`<(${TAG_NAMES})[ >].*?</\\1>`, "gs");

/** Whether a part of a message stands beside what it says: thinking, or a tool. */
export const isBesideAnswer = (text: string, metadata: unknown): boolean =>
  TYPES.has(recordOf(recordOf(metadata).processed_data).blockType) || SECTION.test(text);

/** What a part says besides, where somebody thinks or uses a tool in the middle of it. */
export const withoutSections = (text: string): string => text.replace(SECTIONS, "");
