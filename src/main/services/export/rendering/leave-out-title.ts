import type { DocumentRow } from "../working-database/rows.ts";
import { writeAsTitle } from "./document-title.ts";
import { textOf } from "./exported-tree.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";

interface TitleForm<Row> {
  /** The title as the format writes it. */
  readonly written?: string;
  readonly write?: (row: Row) => string;
  /** How a text begins that the title may repeat. One with links says more. */
  readonly firstLine?: RegExp;
}

const FRONT_MATTER = /"blockType":"frontmatter"/;
const AROUND_TEXT = /^(?:#{1,6}(?: |$)|<(?:h\d|p)>)|<\/(?:h\d|p)>$/g;
/** What comes with a text, such as a picture, stands below. */
const FIRST_LINE = /^(?!.*\]\(|\[Media unavailable).*(?:\n+|$)/;

const ESCAPED = /\\([!-/:-@[-`{-~])/g;

/**
 * Documents have their titles at the top. The text of the root is left out if the title says all of it, marks included, and
 * so is a heading that repeats it. What lies below that takes its place.
 */
export function* leaveOutTitle<Row extends DocumentRow>(
  rows: Iterable<Row>,
  title: string,
  { written = title, write = textOf, firstLine = FIRST_LINE }: TitleForm<Row> = {},
): Generator<Row> {
  let isBegun = false;
  let liftedBelow = Number.POSITIVE_INFINITY;
  for (const row of rows) {
    const { depth, metadata } = row;
    if (depth === 0) {
      const text = write(row).trim();
      const rest = text.replace(firstLine, "");
      const first = text
        .slice(0, text.length - rest.length)
        .trim()
        .replace(AROUND_TEXT, "");
      const isWhole = [first, first.replace(ESCAPED, "$1")].some((each) => [title, written].includes(each));
      const isRepeated = first !== "" && isWhole && writeAsTitle(row) === title;
      yield isRepeated ? { ...row, content: rest, transformed_content: rest } : row;
      continue;
    }
    if (depth <= liftedBelow) liftedBelow = Number.POSITIVE_INFINITY;
    if (!isBegun) {
      const text = write(row).trim().replace(AROUND_TEXT, "").trim();
      isBegun = text !== "" && !FRONT_MATTER.test(metadata ?? "");
      if (text === written && isHeading(row)) {
        liftedBelow = depth;
        continue;
      }
    }
    yield depth > liftedBelow ? { ...row, depth: depth - 1 } : row;
  }
}

/** Of a document. Those of its parts are texts among others. */
export function isHeading({ depth, metadata }: DocumentRow): boolean {
  if (depth !== 1 || !metadata?.includes("heading")) return false;
  const { blockType, shape } = parseProjectionMetadata(metadata);
  return blockType === "heading" || shape[2] === "heading";
}
