import type { TextEvent } from "./inbound-event.ts";

/** What the assistant is asked. */
export interface Question {
  /** The owner's own words. Once questions are joined, short quotes stand before them. */
  readonly text: string;
  /** What others wrote, or what was written before, each below a line that tells where it is from. */
  readonly attached: readonly string[];
}

type Written = Pick<TextEvent, "text" | "forwardedFrom" | "replyTo">;
export type RepliedTo = NonNullable<Written["replyTo"]>;

const NO_COMMENT = "(Forwarded without a comment)";
/** A small model refuses a question that is too long, but not one with a long file. */
const MOST_QUOTED_CHARACTERS = 2000;
const LINE_END = /\r\n|[\n\r\u2028\u2029]/;
/** Without that, the assistant would answer as if the question were about what was said last. */
const WITHHELD = "(A message of this bot that the assistant doesn’t get to read)";

/** Whatever the owner doesn't write right now is set apart, so that no model takes it for their word. */
export function toQuestion(
  { text, forwardedFrom, replyTo }: Written,
  mayGoAlong: (repliedTo: RepliedTo) => boolean,
): Question {
  if (forwardedFrom !== undefined) {
    const author = forwardedFrom.replace(/\s+/g, " ");
    return { text: "", attached: [`Forwarded from ${author}:\n${text}`] };
  }
  if (!replyTo?.text) return { text, attached: [] };
  return { text, attached: [`In reply to:\n${mayGoAlong(replyTo) ? replyTo.text : WITHHELD}`] };
}

export function joinQuestions(questions: readonly Question[]): Question {
  const words = questions.map(({ text }) => text).filter(Boolean);
  const text = words.join("\n") || NO_COMMENT;
  const attached = questions.flatMap((question) => question.attached);
  if (attached.join("").length > MOST_QUOTED_CHARACTERS) return { text, attached };
  return { text: [...attached.map(quote), text].join("\n\n"), attached: [] };
}

/** Models are told by this form that these are not the owner's words. */
function quote(attached: string): string {
  const [origin, ...lines] = attached.split(LINE_END);
  return [origin, ...lines.map((line) => `> ${line}`)].join("\n");
}
