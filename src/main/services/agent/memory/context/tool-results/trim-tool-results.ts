import type { ModelMessage } from "ai";
import { canBeShortened } from "./can-be-shortened.ts";
import { estimateMessageTokens, toText } from "./estimate-message-tokens.ts";

export interface ToolResultTrimResult {
  readonly messages: readonly ModelMessage[];
  /** Of the results of tools that are left. */
  readonly tokenEstimate: number;
  /** How many of the tools' messages are whole, and how many are not. */
  readonly selected: number;
  readonly trimmed: number;
  readonly didTrim: boolean;
}

const toNote = (bytes: number | string) =>
  `[Result of an earlier call, left out to save space: ${bytes} bytes]`;
/** A long result may begin in the same way. */
const isNote = (text: string) => text === toNote(/\d+/.exec(text)?.[0] ?? "");

/** Has the oldest results of tools make room until all fit the budget. Without a budget they stay. */
export function trimToolResultsToBudget(
  messages: readonly ModelMessage[],
  budget: number,
): ToolResultTrimResult {
  const kept = [...messages];
  const positions = [...messages.keys()].filter((position) => messages[position]!.role === "tool");
  let tokenEstimate = positions.reduce((sum, position) => sum + estimateMessageTokens(kept[position]!), 0);
  let trimmed = 0;
  for (const position of budget > 0 ? positions : []) {
    if (tokenEstimate <= budget) break;
    const message = kept[position]!;
    if (isTrimmedToolMessage(message)) continue;
    const shortened = trimToolMessage(message);
    const saved = estimateMessageTokens(message) - estimateMessageTokens(shortened);
    // A short result takes no more room than the note that would stand in its place.
    if (saved <= 0) continue;
    kept[position] = shortened;
    tokenEstimate -= saved;
    trimmed += 1;
  }
  const selected = positions.length - trimmed;
  return { messages: kept, tokenEstimate, selected, trimmed, didTrim: trimmed > 0 };
}

/** Only tells how large the results were. */
export function trimToolMessage(message: ModelMessage): ModelMessage {
  if (message.role !== "tool" || !Array.isArray(message.content)) return message;
  return {
    ...message,
    content: message.content.map((part) => {
      if (!canBeShortened(part)) return part;
      const value = toNote(Buffer.byteLength(toText(part.output)));
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}

export function isTrimmedToolMessage(message: ModelMessage): boolean {
  if (message.role !== "tool" || !Array.isArray(message.content)) return false;
  const results = message.content.filter((part) => part.type === "tool-result");
  return results.length > 0 && results.every(({ output }) => output.type === "text" && isNote(output.value));
}
