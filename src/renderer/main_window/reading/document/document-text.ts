import { BLOCK_MARKER } from "../../content/content-tree.ts";
import { arrangeRows, type PlacedRow, showsText } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";

export type TextForm = "text" | "markdown";

const NO_FOLDS = { chosen: new Map(), sizes: new Map() };

/** What a reader sees of these blocks, for use elsewhere. */
export function writeText(rows: readonly DocumentRow[], form: TextForm): string {
  const shown = arrangeRows(rows, NO_FOLDS).places.filter((place) => place && !place.hiddenBy);
  // A single turn doesn't have to say whose it is.
  const speakers = new Set(shown.map((place) => place!.turn));
  let text = "";
  for (const place of shown as PlacedRow[]) {
    if (place.row.aside) continue;
    const { speaker } = place.row;
    if (place.hasSpeaker && speaker && speakers.size > 1)
      text += gap(text, true) + nameOf(speaker.name, form);
    if (!showsText(place)) continue;
    const isApart = place.row.isApart || place.hasSpeaker || (place.turn !== null && text.endsWith(":"));
    text += gap(text, isApart) + (form === "markdown" ? toMarkdown(place) : toPlainText(place.row));
  }
  return text;
}

const gap = (before: string, isApart: boolean): string => (before === "" ? "" : isApart ? "\n\n" : "\n");

const nameOf = (name: string, form: TextForm): string => (form === "markdown" ? `**${name}:**` : `${name}:`);

function toMarkdown({ row, indent }: PlacedRow): string {
  const prefix = row.textType === "blockquote" ? "> " : "   ".repeat(indent);
  return row.source.replace(/^(?=.)/gm, prefix);
}

/** The cells of a table are divided by tabs, as spreadsheets read them. */
function toPlainText({ content: { text, blocks } }: DocumentRow): string {
  let index = 0;
  const plain = text.replaceAll(BLOCK_MARKER, () => {
    const { type } = (blocks[index++] ?? {}) as { type?: unknown };
    return type === "table_cell" ? "\t" : "\n";
  });
  return plain
    .replace(/\n\t/g, "\n")
    .replace(/\n{2,}/g, "\n")
    .trim();
}
