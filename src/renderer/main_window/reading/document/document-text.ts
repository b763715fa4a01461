import { withoutFootnoteSigns } from "../../../../../shared/reading/plain-text-of.ts";
import { writeBoxes } from "../../content/components/read-component.ts";
import { BLOCK_MARKER } from "../../content/content-tree.ts";
import { siteOf } from "../../content/links/site-of.ts";
import { arrangeRows, type PlacedRow, showsText } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";

export type TextForm = "text" | "markdown";

const NO_FOLDS = { chosen: new Map(), sizes: new Map() };

/** What a reader sees of these blocks while nothing is closed, but for the asides. */
export const shownPlaces = (rows: readonly DocumentRow[]): readonly PlacedRow[] =>
  arrangeRows(rows, NO_FOLDS).places.flatMap((place) =>
    place && !place.hiddenBy && !place.isQuiet ? place : [],
  );

/** What a reader sees of these blocks, for use elsewhere. */
export function writeText(rows: readonly DocumentRow[], form: TextForm): string {
  const shown = shownPlaces(rows);
  // A single turn doesn't have to say whose it is.
  const hasNames = new Set(shown.map(({ turn }) => turn)).size > 1;
  let text = "";
  let isApart = false;
  for (const place of shown) {
    const { row, turn } = place;
    if (hasNames && turn === row) {
      const name = row.moment ? `${row.speaker!.name}, ${row.moment}` : row.speaker!.name;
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
  /\uE200(?:file)?cite\uE202[^\uE201]*\uE201|【[\d:]+†(?:source|L[\dL-]+)】|\uE200entity\uE202\["[^"]*","([^"]*)"[^\]]*\]\uE201/g;
/** Of the other things that the source can show, the words with which it names them. */
const OTHER_MARKUP = /\uE200\w+\uE202(?!turn\d|[[{])([^\uE201\uE202]*)[^\uE201]*\uE201/g;
const LEFT_MARKUP = /\uE200\w+\uE202[^\uE201]*\uE201|[\uE203-\uE206]/g;

function toMarkdown({ row, indent }: PlacedRow): string {
  return row.source
    .replace(REFERENCES, "$1")
    .replace(OTHER_MARKUP, "$1")
    .replace(LEFT_MARKUP, "")
    .replace(/^(?=.)/gm, "   ".repeat(indent));
}

/** The cells of a table are divided by tabs, as spreadsheets read them. */
function toPlainText(place: PlacedRow): string {
  const { row, indent } = place;
  const { blocks } = row.content;
  let plain = "";
  let typeBefore: unknown;
  for (const [index, piece] of writeBoxes(nameSites(place)).split(BLOCK_MARKER).entries()) {
    const { type, attributes } = (blocks[index - 1] ?? {}) as {
      readonly type?: unknown;
      readonly attributes?: { readonly key?: unknown };
    };
    if (type === "table_cell") plain += typeBefore === "table_row" ? "" : "\t";
    else if (plain !== "" && !plain.endsWith("\n")) plain += "\n";
    const name = type === "roam_attribute" ? `${attributes?.key}:: ` : "";
    plain += (piece.startsWith(name) ? piece : name + piece).trimEnd();
    typeBefore = type;
  }
  // The annotated text of an item begins behind its sign.
  const hasLostMarker = row.textType === "listItem" && blocks.length > 0;
  const [marker = ""] = (hasLostMarker && LIST_MARKER.exec(row.source)) || [];
  return `${"  ".repeat(indent)}${marker}${plain.trimEnd()}`;
}

const LIST_MARKER = /^(?:[-*+]|\d+[.)]) (?:\[[ x]\] )?/;

/** The text of a block in which references name the sites to which they lead, as on the screen. */
function nameSites({ row, turn }: PlacedRow): string {
  const { text, marks } = row.content;
  const { byKey } = (turn ?? row).sources;
  if (byKey.size === 0) return withoutFootnoteSigns(row.content);
  let named = "";
  let end = 0;
  for (const mark of marks as readonly Partial<CitationMark>[]) {
    const [, start = "", markEnd = ""] = /^\[(\d+)\.\.(\d+)\)$/.exec(mark.range ?? "") ?? [];
    const urls = mark.attributes?.citations?.map(({ citationKey }) => byKey.get(citationKey)) ?? [];
    const sites = new Set(urls.filter((url) => url !== undefined).map(siteOf));
    if (mark.type !== "citation_marker" || sites.size === 0) continue;
    named += `${text.slice(end, Number(start))}[${[...sites].join(", ")}]`;
    end = Number(markEnd);
  }
  return named + text.slice(end);
}

interface CitationMark {
  readonly type: string;
  readonly range: string;
  readonly attributes: { readonly citations?: readonly { readonly citationKey: string }[] };
}
