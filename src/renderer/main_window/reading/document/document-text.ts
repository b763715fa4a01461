import { BLOCK_MARKER } from "../../content/content-tree.ts";
import { arrangeRows, type PlacedRow, showsText } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";

export type TextForm = "text" | "markdown";

const NO_FOLDS = { chosen: new Map(), sizes: new Map() };

/** What a reader sees of these blocks, for use elsewhere. */
export function writeText(rows: readonly DocumentRow[], form: TextForm): string {
  const shown = arrangeRows(rows, NO_FOLDS).places.flatMap((place) =>
    place && !place.hiddenBy && !place.isQuiet ? place : [],
  );
  // A single turn doesn't have to say whose it is.
  const hasNames = new Set(shown.map(({ turn }) => turn)).size > 1;
  let text = "";
  let isApart = false;
  for (const place of shown) {
    const { row, turn } = place;
    if (hasNames && turn === row) {
      const name = row.speaker!.name;
      text += `${text && "\n\n"}${form === "markdown" ? `**${name}:**` : `${name}:`}`;
      isApart = true;
    }
    if (!showsText(place)) continue;
    if (text) text += isApart || row.isApart ? "\n\n" : "\n";
    text += form === "markdown" ? toMarkdown(place) : toPlainText(row);
    isApart = false;
  }
  return text;
}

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
