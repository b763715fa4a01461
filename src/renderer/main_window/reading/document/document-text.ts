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
    text += form === "markdown" ? toMarkdown(place) : toPlainText(place);
    isApart = false;
  }
  return text;
}

/** References to search results and to things that the source knows: others would see only signs of a machine. */
const REFERENCES =
  /\uE200cite[^\uE201]*\uE201|【\d+†(?:source|L[\dL-]+)】|\uE200entity\uE202\["[^"]*","([^"]*)"[^\]]*\]\uE201/g;

function toMarkdown({ row, indent }: PlacedRow): string {
  return row.source.replace(REFERENCES, "$1").replace(/^(?=.)/gm, "   ".repeat(indent));
}

/** The cells of a table are divided by tabs, as spreadsheets read them. */
function toPlainText({ row, indent }: PlacedRow): string {
  const { text, blocks } = row.content;
  let index = 0;
  const plain = text.replaceAll(BLOCK_MARKER, () => {
    const { type } = (blocks[index++] ?? {}) as { type?: unknown };
    return type === "table_cell" ? "\t" : "\n";
  });
  // The annotated text of an item begins behind its sign.
  const hasLostMarker = row.textType === "listItem" && blocks.length > 0;
  const [marker = ""] = (hasLostMarker && LIST_MARKER.exec(row.source)) || [];
  const lines = plain
    .replace(/\n\t/g, "\n")
    .replace(/\n{2,}/g, "\n")
    .trim();
  return `${"  ".repeat(indent)}${marker}${lines}`;
}

const LIST_MARKER = /^(?:[-*+]|\d+[.)]) (?:\[[ x]\] )?/;
