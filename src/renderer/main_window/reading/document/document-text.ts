import { type AnnotatedText, attributesOf } from "../../../../../shared/reading/annotated-text.ts";
import { type Edit, editText } from "../../../../../shared/reading/text/edit-text.ts";
import { nameFile } from "../../../../../shared/reading/text/name-sent-files.ts";
import { writeSpeaker } from "../../../../../shared/reading/write-speaker.ts";
import { writeText } from "../../../../../shared/reading/write-text.ts";
import { recordOf, textOf } from "../../../../../shared/values.ts";
import { writeBoxes } from "../../content/components/read-component.ts";
import { siteOf } from "../../content/links/site-of.ts";
import { formatMoment } from "../../formats/times.ts";
import { writeEvent } from "../calendar/write-event.ts";
import { arrangeRows, type PlacedRow, showsText } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";

export type TextForm = "text" | "markdown";

const NO_FOLDS = { chosen: new Map(), sizes: new Map() };

/** What a reader sees of these blocks while nothing is closed, but for the asides. */
export const shownPlaces = (rows: readonly DocumentRow[]): readonly PlacedRow[] =>
  arrangeRows(rows.map(showWhole), NO_FOLDS).places.flatMap((place) =>
    place && !place.hiddenBy && !place.isQuiet ? place : [],
  );

/** What a card has at its top is a line as any other where there is no card. */
const showWhole = (row: DocumentRow): DocumentRow =>
  row.contactDetail?.isAtTop ? { ...row, isSilent: false } : row;

/** What a reader sees of these blocks, for use elsewhere. What messages answer is named by `fetchAnswered`. */
export function writeRows(
  rows: readonly DocumentRow[],
  form: TextForm,
  answered: ReadonlyMap<string, string> = new Map(),
): string {
  const shown = shownPlaces(rows);
  // A single turn doesn't have to say whose it is.
  const hasNames = new Set(shown.map(({ turn }) => turn)).size > 1;
  let text = "";
  let isApart = false;
  let speaking = "";
  for (const place of shown) {
    const { row, turn, hasSpeaker } = place;
    if (turn === row) isApart = true;
    if (hasSpeaker) speaking = "";
    const said = showsText(place) ? writePlace(place, form) : "";
    const files = row.speaker ? row.attachments.map(nameFile) : [];
    // Many a turn of an assistant only uses tools, and says nothing.
    if (!said && files.length === 0) continue;
    const { heading = "", reactions = "" } = turn ? introduce(turn, answered) : {};
    if (hasNames && heading && heading !== speaking) {
      text += `${text && "\n\n"}${form === "markdown" ? `**${heading}:**` : `${heading}:`}`;
      isApart = true;
    }
    speaking = heading;
    if (text) text += isApart || row.isApart ? "\n\n" : "\n";
    text += [said, ...files, turn === row && reactions].filter(Boolean).join("\n");
    isApart = false;
  }
  return text;
}

function introduce({ speaker, moment, time }: DocumentRow, answered: ReadonlyMap<string, string>) {
  const { isBetweenPeople, answers } = speaker!;
  const times = [moment, isBetweenPeople && time !== null ? formatMoment(time) : ""];
  return writeSpeaker(speaker!, { owner: "You", times, answered: answered.get(answers) });
}

/** Of what has a form of its own on the screen, the text holds only a part. */
function writeCard(row: DocumentRow): string | undefined {
  const { source, contactDetail, bookmark } = row;
  const event = row.event ?? row.invitation;
  if (contactDetail) return `${contactDetail.label}: ${contactDetail.value}`;
  if (bookmark && !source.includes(bookmark)) return `${source}\n${bookmark}`;
  return event ? [source, ...writeEvent(event)].join("\n") : undefined;
}

const writePlace = (place: PlacedRow, form: TextForm): string =>
  [
    writeCard(place.row) ?? (form === "markdown" ? toMarkdown(place) : toPlainText(place)),
    ...place.row.unreadLines,
  ].join("\n");

function toMarkdown(place: PlacedRow): string {
  return writeText(nameSites(place)).replace(/^(?=.)/gm, "   ".repeat(place.indent));
}

/** Without the signs by which Markdown formats a text. */
function toPlainText(place: PlacedRow): string {
  const { row, indent } = place;
  const { written: _, ...read } = nameSites(place);
  const plain = writeBoxes(writeText(read));
  // The annotated text of an item begins behind its sign.
  const hasLostMarker = row.textType === "listItem" && read.blocks.length > 0 && !LIST_MARKER.test(plain);
  const [marker = ""] = (hasLostMarker && LIST_MARKER.exec(row.source)) || [];
  return `${"  ".repeat(indent)}${marker}${plain}`;
}

const LIST_MARKER = /^(?:[-*+]|\d+[.)]) /;

/** The text of a block in which references name the sites to which they lead, as on the screen. */
function nameSites({ row, turn }: PlacedRow): AnnotatedText {
  const { byKey } = (turn ?? row).sources;
  if (byKey.size === 0) return row.content;
  const edits = row.content.marks.flatMap((mark): Edit[] => {
    const { citations } = attributesOf(mark);
    if (mark.type !== "citation_marker" || !Array.isArray(citations)) return [];
    const urls = citations.map((citation) => byKey.get(textOf(recordOf(citation).citationKey)));
    const sites = new Set(urls.filter((url) => url !== undefined).map(siteOf));
    const [start = 0, end = 0] = String(mark.range).match(/\d+/g)?.map(Number) ?? [];
    return sites.size > 0 ? [{ start, end, text: `[${[...sites].join(", ")}]` }] : [];
  });
  const { text, written } = row.content;
  if (written === undefined) return editText(row.content, edits);
  // Both have the same signs in the same order.
  const named = edits.reduce(
    (markdown, { start, end, text: sites }) => markdown.replace(text.slice(start, end), () => sites),
    written,
  );
  return { ...editText(row.content, edits), written: named };
}
