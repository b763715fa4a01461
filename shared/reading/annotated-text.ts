import { type PlainRecord, recordOf } from "../values.ts";

/** A text with all that is in it, whoever reads it. */
export interface AnnotatedText {
  /** One marker stands where each of the `blocks` begins. */
  readonly text: string;
  /** Paragraphs, items, pictures and so on, with their `type`, `attributes` and the types of their `parents`. */
  readonly blocks: readonly PlainRecord[];
  /** Formatting and links, with their `type`, `attributes` and `range`, such as "[0..5)". */
  readonly marks: readonly PlainRecord[];
  /** The same as Markdown, where its source wrote it so. */
  readonly written?: string;
}

export const BLOCK_MARKER = "\uFFFC";

export const attributesOf = ({ attributes }: PlainRecord): PlainRecord => recordOf(attributes);

/** Puts a text into a further block, such as that of a quotation. */
export function putInto(
  type: string,
  attributes: PlainRecord,
  { text, blocks, marks }: AnnotatedText,
): AnnotatedText {
  const inner = blocks.map((block) => ({
    ...block,
    parents: [type, ...(Array.isArray(block.parents) ? block.parents : [])],
  }));
  return {
    text: BLOCK_MARKER + text,
    blocks: [{ type, parents: [], attributes }, ...inner],
    marks: marks.map((mark) => moveMark(mark, (place) => place + BLOCK_MARKER.length)),
  };
}

export const moveMark = (mark: PlainRecord, move: (place: number) => number): PlainRecord => ({
  ...mark,
  range: String(mark.range).replace(/\d+/g, (place) => String(move(Number(place)))),
});
