import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";

const FRONT_MATTER = /"blockType":"frontmatter"/;
const HEADING_MARKS = /^(?:#{1,6} |<h\d>)|<\/h\d>$/g;

/** Many notes begin with their own titles. Documents have them already. */
export function* leaveOutTitle<Row extends DocumentRow>(
  rows: Iterable<Row>,
  /** As the format writes it. */
  title: string,
  write: (row: Row) => string = textOf,
): Generator<Row> {
  let isBegun = false;
  for (const row of rows) {
    const isTitle =
      !isBegun && isHeading(row) && write(row).trim().replace(HEADING_MARKS, "").trim() === title;
    isBegun ||= row.depth > 0 && !FRONT_MATTER.test(row.metadata ?? "");
    if (!isTitle) yield row;
  }
}

/** Of a document. Those of its parts are texts among others. */
export function isHeading({ depth, metadata }: DocumentRow): boolean {
  if (depth !== 1 || !metadata?.includes("heading")) return false;
  const { blockType, shape } = parseProjectionMetadata(metadata);
  return blockType === "heading" || shape[2] === "heading";
}
