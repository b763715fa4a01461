import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";
import { parseProjectionMetadata, plainTextOf } from "./projection/projection-metadata.ts";

interface TitleForm<Row> {
  /** The title as the format writes it. */
  readonly written?: string;
  readonly write?: (row: Row) => string;
  /** How a text begins that the title repeats. One with links says more. */
  readonly firstLine?: RegExp;
}

const FRONT_MATTER = /"blockType":"frontmatter"/;
const AROUND_TEXT = /^(?:#{1,6}(?: |$)|<(?:h\d|p)>)|<\/(?:h\d|p)>$/g;
/** What comes with a text, such as a picture, stands below. */
const FIRST_LINE = /^(?!.*\]\(|\[Media unavailable).*(?:\n+|$)/;

/**
 * Documents have their titles at the top. The text of the root says only what the title doesn't, and a heading that repeats
 * it is left out. What lies below that takes its place.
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
      const isRepeated = rest !== text && plainTextOf(row) === title;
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
