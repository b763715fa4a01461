import type { ModelMessage } from "ai";
import { isRecord } from "../../../../../../shared/values.ts";
import { NOTHING_READS_ON, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";

/** In characters. */
const LONG_TEXT = 200;
const BEGINNING = 100;

/**
 * Leaves only the beginnings of the long texts that the model has written into its calls of tools since the latest question,
 * the oldest first, until so many tokens are saved: it still knows what it has done.
 */
export function shortenCalls(messages: readonly ModelMessage[], excess: number): readonly ModelMessage[] {
  const questionAt = messages.findLastIndex(({ role }) => role === "user");
  let saved = 0;
  return messages.map((message, index) => {
    if (index < questionAt || saved >= excess) return message;
    const shortened = shortenInputs(message);
    saved += estimateMessageTokens(message) - estimateMessageTokens(shortened);
    return shortened;
  });
}

function shortenInputs(message: ModelMessage): ModelMessage {
  if (message.role !== "assistant" || typeof message.content === "string") return message;
  const content = message.content.map((part) =>
    part.type === "tool-call" ? { ...part, input: shortenTexts(part.input) } : part,
  );
  return { ...message, content };
}

function shortenTexts(value: unknown): unknown {
  if (typeof value === "string" && value.length > LONG_TEXT) {
    return tellPart(value, { most: BEGINNING, readsOn: NOTHING_READS_ON });
  }
  if (Array.isArray(value)) return value.map(shortenTexts);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, shortenTexts(each)]));
}
