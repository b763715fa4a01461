import { type AnnotatedText, BLOCK_MARKER } from "../../../../../shared/reading/annotated-text.ts";
import type { NoteProperty } from "../../../../../shared/reading/note-properties.ts";

const CELL_PARENTS = ["table", "table_row"];

/** The properties at the top of a note, as a table of names and values. Without any, there is nothing to show. */
export function showProperties(properties: readonly NoteProperty[]): AnnotatedText {
  const rows = properties.flatMap(() => [
    { type: "table_row", parents: ["table"], attributes: {} },
    { type: "table_cell", parents: CELL_PARENTS, attributes: { isHeader: true } },
    { type: "table_cell", parents: CELL_PARENTS, attributes: {} },
  ]);
  const cells = properties.map((property) =>
    [BLOCK_MARKER, ...property.map((text) => text.replaceAll(BLOCK_MARKER, ""))].join(BLOCK_MARKER),
  );
  return {
    text: properties.length > 0 ? BLOCK_MARKER + cells.join("") : "",
    blocks: [{ type: "table", parents: [], attributes: { hasHeaders: false } }, ...rows],
    marks: [],
  };
}
