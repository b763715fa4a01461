/*
 * Finds the joined words of a Telegram message's parts within the read text, then walks through
 * the parts and adds a mark for each one whose type has a counterpart here.
 */
import { isRecord, type PlainRecord, recordOf, textOf } from "../../values.ts";
import type { AnnotatedText } from "../annotated-text.ts";

const MARKS: ReadonlyMap<unknown, string> = new Map([
  ["bold", "strong"],
  ["italic", "emphasis"],
  ["underline", "underline"],
  ["strikethrough", "delete"],
  ["code", "code_inline"],
  ["text_link", "link"],
]);

/** Messages of Telegram are plain texts. Their formatting and links stand beside them, as their export tells them. */
export function markTelegram(read: AnnotatedText, { processed_data, original }: PlainRecord): AnnotatedText {
  const { text: parts } = recordOf(original);
  if (recordOf(processed_data).datasource !== "telegram" || !Array.isArray(parts)) return read;
  // The read text may hold more around the message. If the words aren't found as a whole, no place
  // can be trusted and nothing is marked.
  let place = read.text.indexOf(parts.map(wordsOf).join(""));
  if (place < 0) return read;
  const marks = parts.flatMap((part) => {
    const start = place;
    // Plain parts move the place on as well: with "Hi " found at 1, a bold "Bob" gets [4..7).
    place += wordsOf(part).length;
    const { type, href } = recordOf(part);
    const attributes = type === "text_link" ? { url: textOf(href) } : {};
    return MARKS.has(type) ? [{ type: MARKS.get(type), range: `[${start}..${place})`, attributes }] : [];
  });
  return { ...read, marks: [...read.marks, ...marks] };
}

const wordsOf = (part: unknown): string => textOf(isRecord(part) ? part.text : part);
