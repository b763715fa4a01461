import type { TextEvent } from "./inbound-event.ts";

/** What the assistant is asked. */
export interface Question {
  /** The owner's own words. */
  readonly text: string;
  /** What others wrote, or what was written before, each below a line that tells where it is from. */
  readonly attached: readonly string[];
}

type Written = Pick<TextEvent, "text" | "forwardedFrom" | "replyTo">;
export type RepliedTo = NonNullable<Written["replyTo"]>;

const NO_COMMENT = "(Forwarded without a comment)";
/** Without that, the assistant would answer as if the question were about what was said last. */
const WITHHELD = "(A message of this bot that the assistant doesn’t get to read)";

/** Whatever the owner doesn't write right now is attached, so that no model takes it for their word. */
export function toQuestion(
  { text, forwardedFrom, replyTo }: Written,
  mayGoAlong: (repliedTo: RepliedTo) => boolean,
): Question {
  if (forwardedFrom !== undefined) {
    return { text: "", attached: [`Forwarded from ${forwardedFrom}:\n${text}`] };
  }
  if (!replyTo?.text) return { text, attached: [] };
  return { text, attached: [`In reply to:\n${mayGoAlong(replyTo) ? replyTo.text : WITHHELD}`] };
}

export function joinQuestions(questions: readonly Question[]): Question {
  const words = questions.map(({ text }) => text).filter(Boolean);
  return { text: words.join("\n") || NO_COMMENT, attached: questions.flatMap(({ attached }) => attached) };
}
