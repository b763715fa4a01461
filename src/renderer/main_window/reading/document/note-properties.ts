import { type AnnotatedContent, BLOCK_MARKER } from "../../content/content-tree.ts";

type Fields = Readonly<Record<string, unknown>>;

const CELL_PARENTS = ["table", "table_row"];

/** The properties at the top of a note, as a table of names and values. Without any, there is nothing to show. */
export function showProperties(properties: Fields): AnnotatedContent {
  const shown = Object.entries(properties)
    .map(([name, value]) => [name, toText(value)] as const)
    .filter(([, text]) => text !== "");
  const rows = shown.flatMap(() => [
    { type: "table_row", parents: ["table"], attributes: {} },
    { type: "table_cell", parents: CELL_PARENTS, attributes: { isHeader: true } },
    { type: "table_cell", parents: CELL_PARENTS, attributes: {} },
  ]);
  const cells = shown.map(([name, text]) => [BLOCK_MARKER, name, text].join(BLOCK_MARKER));
  return {
    text: shown.length > 0 ? BLOCK_MARKER + cells.join("") : "",
    blocks: [{ type: "table", parents: [], attributes: { hasHeaders: false } }, ...rows],
    marks: [],
  };
}

function toText(value: unknown): string {
  if (Array.isArray(value)) return value.map(toText).filter(Boolean).join(", ");
  if (typeof value === "boolean") return value ? "Yes" : "No";
  if (typeof value !== "object" || value === null) return String(value ?? "").replaceAll(BLOCK_MARKER, "");
  return Object.entries(value)
    .map(([name, part]) => `${name}: ${toText(part)}`)
    .join(", ");
}
