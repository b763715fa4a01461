import type { TextEvent } from "./inbound-event.ts";

/** What was written, below the text to which it replies. */
export function withQuotation(text: string, { replyTo }: Pick<TextEvent, "replyTo">): string {
  const quoted = replyTo?.text?.trim();
  return quoted ? `${quoted.replace(/^/gm, "> ")}\n\n${text}` : text;
}
