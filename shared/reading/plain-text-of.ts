import { recordOf } from "../values.ts";

interface AnnotatedText {
  readonly text: string;
  /** One marker stands in the text where each of them begins. */
  readonly blocks?: readonly unknown[];
  readonly marks?: readonly unknown[];
}

/** Stands in an annotated text where a paragraph, a cell or a picture begins. */
const BLOCK_MARKER = "\uFFFC";
const TO_BLOCK = /^kestrune:\/\/internal\/[^/]*\/block\//;

/** The text of a block without its formatting, as lists show it. A line stands between the cells of a row. */
export function plainTextOf({ blocks = [], ...content }: AnnotatedText): string {
  const text = withoutFootnoteSigns(content);
  const types = blocks.map((block) => recordOf(block).type);
  if (!types.includes("table_cell")) return text.replaceAll(BLOCK_MARKER, " ").trim();
  let index = -1;
  const separate = () => {
    index += 1;
    return types[index] === "table_cell" && types[index - 1] !== "table_row" ? " | " : " ";
  };
  return text.replaceAll(BLOCK_MARKER, separate).trim();
}

/** Where nothing can be raised, the sign of a footnote behind a number would be one more digit. */
export function withoutFootnoteSigns({ text, marks = [] }: AnnotatedText): string {
  const read = marks.map(recordOf);
  const raised = read.filter(({ type }) => type === "superscript");
  if (raised.length === 0) return text;
  // Some sources only tell by its link that a raised number is the sign of a note.
  const linked = new Set(
    read.filter((mark) => TO_BLOCK.test(String(recordOf(mark.attributes).url))).map(({ range }) => range),
  );
  const signs = raised.filter(({ attributes, range }) => recordOf(attributes).footnote || linked.has(range));
  let shown = "";
  let end = 0;
  for (const [start, signEnd] of signs
    .map(({ range }) => readRange(range))
    .sort(([one], [other]) => one - other)) {
    shown += text.slice(end, Math.max(end, start));
    end = Math.max(end, signEnd);
  }
  return shown + text.slice(end);
}

function readRange(range: unknown): readonly [start: number, end: number] {
  const [start = 0, end = 0] = String(range).match(/\d+/g)?.map(Number) ?? [];
  return [start, end];
}
