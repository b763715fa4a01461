import { estimateTokens, takeToRead } from "../../../../libs/estimate-tokens.ts";
import { type ReadsOn, tellPart } from "../../../vault-query/reading/tell-part.ts";
import type { AttachmentContentItem } from "./attachment-spec.ts";

/** Cuts texts that are longer than a model is to read. What else is known of a block stays whole. */
export function summarizeContent(
  items: readonly AttachmentContentItem[],
  maxTokens: number,
  readsOn: ReadsOn,
): AttachmentContentItem[] {
  return items.map((item) => {
    const { type, content } = item;
    if (type !== "text" || estimateTokens(content) <= maxTokens) return item;
    const beginning = takeToRead(content, { chars: content.length, tokens: maxTokens });
    const summary = `${beginning}\n[... summarized ...]`;
    return { ...item, content: tellPart(summary, { goesOn: true, readsOn }), readsOn };
  });
}

/** The beginning and the end of a long text. */
export function summarizeText(text: string, maxChars: number, readsOn: ReadsOn): string {
  if (text.length <= maxChars) return text;
  const half = Math.floor(maxChars / 2);
  // A cut can go through a character, and providers refuse half ones.
  const summary = [text.slice(0, half), "[... middle content omitted ...]", text.slice(-half)].join("\n");
  return tellPart(summary.toWellFormed(), { goesOn: true, readsOn });
}
