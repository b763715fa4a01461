import type { DocumentRow } from "../working-database/rows.ts";
import { textOf } from "./exported-tree.ts";
import { parseProjectionMetadata, plainTextOf } from "./projection/projection-metadata.ts";

interface WrittenTitle<Row> {
  /** As the format writes it. */
  readonly written?: string;
  readonly write?: (row: Row) => string;
}

const FRONT_MATTER = /"blockType":"frontmatter"/;
const BEFORE_TEXT = /^(?:#{1,6}(?: |$)|<(?:h\d|p)>)/;
const BEHIND_TEXT = /^(?:<\/(?:h\d|p)>)?\s*/;

/**
 * Documents have their titles at the top. The text of the root says only what the title doesn't, and a heading that repeats
 * it is left out. What lies below that takes its place.
 */
export function* leaveOutTitle<Row extends DocumentRow>(
  rows: Iterable<Row>,
  title: string,
  { written = title, write = textOf }: WrittenTitle<Row> = {},
): Generator<Row> {
  let isBegun = false;
  let liftedBelow = Number.POSITIVE_INFINITY;
  for (const row of rows) {
    const { depth, metadata } = row;
    if (depth === 0) {
      // Mere text can have no escapes.
      const rest =
        plainTextOf(row) === title
          ? (afterTitle(write(row), written) ?? afterTitle(write(row), title))
          : undefined;
      yield rest === undefined ? row : { ...row, content: rest, transformed_content: rest };
      continue;
    }
    if (depth <= liftedBelow) liftedBelow = Number.POSITIVE_INFINITY;
    if (!isBegun) {
      const text = write(row).trim();
      isBegun = text !== "" && !FRONT_MATTER.test(metadata ?? "");
      if (isHeading(row) && afterTitle(text, written) === "") {
        liftedBelow = depth;
        continue;
      }
    }
    yield depth > liftedBelow ? { ...row, depth: depth - 1 } : row;
  }
}

/** Nothing for a text that begins otherwise, such as with a link. */
function afterTitle(text: string, title: string): string | undefined {
  const begun = text.trim().replace(BEFORE_TEXT, "").trimStart();
  return begun.startsWith(title) ? begun.slice(title.length).replace(BEHIND_TEXT, "") : undefined;
}

/** Of a document. Those of its parts are texts among others. */
export function isHeading({ depth, metadata }: DocumentRow): boolean {
  if (depth !== 1 || !metadata?.includes("heading")) return false;
  const { blockType, shape } = parseProjectionMetadata(metadata);
  return blockType === "heading" || shape[2] === "heading";
}
