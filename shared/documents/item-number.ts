import { recordOf } from "../values.ts";

/** Signs such as a dot only say that something is an item. */
const IS_NUMBER = /[\p{L}\p{N}]/u;
const WRITTEN_NUMBER = /^(?:> )?(\d+\.) /;
/** In Apple Notes. */
const NUMBERED_PARAGRAPH = 102;

/**
 * What stands before an item or a heading when somebody reads its document, and other places refer to, such as "2.2",
 * "3." or "(a)". Some sources store it beside the text. Empty where there is none, or where the text itself begins with
 * it.
 */
export function itemNumberOf(metadata: unknown): string {
  const { original, rawContent } = recordOf(metadata);
  const { listMarker, wordAst, paragraph_style } = recordOf(original);
  const [, written] =
    paragraph_style === NUMBERED_PARAGRAPH ? (WRITTEN_NUMBER.exec(String(rawContent)) ?? []) : [];
  const number = listMarker ?? recordOf(recordOf(wordAst).list).label ?? written;
  return typeof number === "string" && IS_NUMBER.test(number) ? number : "";
}

/** The text of a block as it is read, with its number. */
export function withItemNumber(text: string, metadata: unknown): string {
  const number = itemNumberOf(metadata);
  // The annotated text of a heading has it already.
  return number === "" || text.startsWith(`${number} `) ? text : `${number} ${text}`;
}
