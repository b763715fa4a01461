import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";

const FRONT_MATTER = /"blockType":"frontmatter"/;
const AROUND_TEXT = /^(?:#{1,6}(?: |$)|<(?:h\d|p)>)|<\/(?:h\d|p)>$/g;

/** Many notes begin with their own titles. Documents have them already. */
export function* leaveOutTitle<Row extends DocumentRow>(
  rows: Iterable<Row>,
  /** As the format writes it. */
  title: string,
  write: (row: Row) => string = textOf,
): Generator<Row> {
  let isBegun = false;
  for (const row of rows) {
    if (!isBegun && row.depth > 0) {
      const text = write(row).trim().replace(AROUND_TEXT, "").trim();
      isBegun = text !== "" && !FRONT_MATTER.test(row.metadata ?? "");
      if (text === title && isHeading(row)) continue;
    }
    yield row;
  }
}

/** Of a document. Those of its parts are texts among others. */
export function isHeading({ depth, metadata }: DocumentRow): boolean {
  if (depth !== 1 || !metadata?.includes("heading")) return false;
  const { blockType, shape } = parseProjectionMetadata(metadata);
  return blockType === "heading" || shape[2] === "heading";
}
