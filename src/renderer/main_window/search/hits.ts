import {
  isToldByEvent,
  readCalendarEvent,
  readInvitation,
} from "../../../../shared/calendar/calendar-event.ts";
import { readContactLine } from "../../../../shared/contacts/contact-line.ts";
import type { FtsSearchResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { isBesideAnswer } from "../../../../shared/reading/beside-answer.ts";
import { documentOf } from "../../../../shared/reading/document-of.ts";
import { findRepeatedPart, type MessagePart } from "../../../../shared/reading/find-repeated-part.ts";
import { isMarkup } from "../../../../shared/reading/is-markup.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { tellNoteProperties } from "../../../../shared/reading/note-properties.ts";
import { repeatsTitle } from "../../../../shared/reading/repeats-title.ts";
import { readSpeaker, readSpeakerAbove, speakerLineOf } from "../../../../shared/reading/speaker.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { toLocalDay } from "../../../../shared/reading/to-local-day.ts";
import { writeLine } from "../../../../shared/reading/write-line.ts";
import { writeSpeaker } from "../../../../shared/reading/write-speaker.ts";
import type { Piece } from "../../../../shared/search/cut-excerpt.ts";
import { writeBoxes } from "../content/components/read-component.ts";
import { holdsMatch, spellAsIn, termsOf } from "../content/find-matches.ts";
import { writeWhenAndWhere } from "../reading/calendar/event-time.ts";
import { senderOf } from "../reading/sender-of.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import { nameEntry } from "../sources/name-entry.ts";
import { markMatches, takeExcerpt } from "./excerpt.ts";

/** What a search found, without the texts that aren't shown. */
export interface Hit {
  readonly _id: number;
  readonly sourceUid: string;
  readonly rootId: number | null;
  readonly container: number | null;
  readonly datastoreId: number;
  readonly datasourceName: string;
  readonly sourceName: string;
  /** What it is called: "message", "messages". */
  readonly names: DatasourceKind["entry"];
  /** The conversation, note or file that it belongs to. */
  readonly document: {
    readonly _id: number;
    readonly sourceUid: string;
    readonly title: readonly Piece[];
    /** When and where an appointment is, or the one that a mail is about. */
    readonly appointment?: string;
  };
  /** Found in the document's title, or in a text that only repeats it. */
  readonly isTitle: boolean;
  readonly excerpt: readonly Piece[];
  /** How it begins, which a message and the first of its parts have in common. */
  readonly said?: Said;
  /** Whose words they are, or who the document is from. */
  readonly speaker?: string;
  /** Milliseconds since the epoch; none where the source told none. */
  readonly time?: number;
  /** What was searched for as the text spells it, where that has other accents. */
  readonly spelling?: string;
  /** Found by what it means rather than by its words. */
  readonly isClose?: boolean;
  /** What was found in what the source says about the text. */
  readonly properties: readonly { readonly key: string; readonly value: readonly Piece[] }[];
}

interface Said extends MessagePart {
  readonly isMessage: boolean;
}

/** So much of a text tells what it repeats: a message is one line. */
const COMPARED_CHARACTERS = 500;

export function toHits(
  found: readonly Pick<FtsSearchResponse["data"][number], "row" | "matchedColumns" | "propertyMatches">[],
  ancestors: readonly UiBlock[],
  typed: string,
): Hit[] {
  const known = new Map(ancestors.map((block) => [keyOf(block.datastoreId, block.sourceUid), block]));
  return found.map(({ row, matchedColumns, propertyMatches }) => {
    const above = row.idPath.flatMap((sourceUid) => known.get(keyOf(row.datastoreId, sourceUid)) ?? []);
    const path = [...above, row];
    const document = documentOf(path);
    const values = propertyMatches.map(({ value }) => value);
    const search = spellAsIn([row.content, ...values].join("\n"), typed);
    const ownText = tellEvent(row, document) ?? readableText(row, search);
    const isInText = matchedColumns.includes("content") || propertyMatches.length === 0 || ownText === "";
    // A picture in a note has nothing but its name.
    const text = ownText || (values[0] ?? "");
    const excerpt = takeExcerpt(text, search);
    const title = titleOf(document);
    const event = readCalendarEvent(document.metadata);
    const appointment = event ?? readInvitation(document.metadata);
    const speaker = path.map(speakerOf).findLast(Boolean) || senderOf(document);
    return {
      _id: row._id,
      sourceUid: row.sourceUid,
      rootId: row.rootId,
      container: row.container,
      datastoreId: row.datastoreId,
      datasourceName: row.datasourceName,
      sourceName: nameSource(row.datastoreName),
      names: nameEntry(row),
      document: {
        _id: document._id,
        sourceUid: document.sourceUid,
        title: markMatches(title, search),
        ...(appointment && { appointment: writeWhenAndWhere(appointment) }),
      },
      isTitle: repeatsTitle(text, title) || (document === row && !saysMore(excerpt, title, search)),
      excerpt,
      said: readSaid(row, text),
      ...(search !== typed && { spelling: search }),
      speaker: speaker && textOf(excerpt).startsWith(speaker) ? undefined : tellQuote(speaker, row),
      // A part often has no time of its own, such as a file of a mail.
      time:
        event?.start?.getTime() ??
        (toLocalDay(Number(row.createdTime) || Number(document.createdTime)) || undefined),
      properties: (isInText ? listBeside(text, propertyMatches, search) : propertyMatches).map(
        ({ key, value }) => ({ key, value: takeExcerpt(value, search) }),
      ),
    };
  });
}

function speakerOf({ metadata }: UiBlock): string {
  const speaker = readSpeaker(metadata);
  return speaker ? writeSpeaker(speaker, { owner: "You" }).name : readSpeakerAbove(metadata);
}

const tellQuote = (speaker: string, { isQuoted }: UiBlock): string =>
  isQuoted && speaker ? `quoted by ${speaker}` : speaker;

/** A mail may be found by a word of its subject and the name of its sender: what holds the words that its text lacks. */
function listBeside<Match extends { readonly value: string }>(
  text: string,
  matches: readonly Match[],
  search: string,
): readonly Match[] {
  if (matches.length === 0) return matches;
  const missing = termsOf(search)
    .map((term) => `"${term}"`)
    .filter((term) => !holdsMatch(text, term));
  return matches.filter(({ value }) => missing.some((term) => holdsMatch(value, term)));
}

/** A post is called by its first words, and may be found by others. */
const saysMore = (excerpt: readonly Piece[], title: string, search: string): boolean =>
  excerpt.some(({ isMatch }) => isMatch) && !holdsMatch(title, search);

function readSaid({ content, metadata, isEntry }: UiBlock, text: string): Said {
  return {
    text: text.slice(0, COMPARED_CHARACTERS),
    isMessage: !isEntry && readSpeaker(metadata) !== null,
    isBeside: isBesideAnswer(content, metadata),
  };
}

/** A message and the part that says the same are one find, which stands where the first of them was. */
export function withoutRepetitions(hits: readonly Hit[]): Hit[] {
  const places = new Map(hits.map((hit, index) => [hit, index]));
  const parts = Map.groupBy(hits, ({ container }) => container);
  const shown = new Map<Hit, Hit>();
  const join = (hit: Hit): Hit => (shown.has(hit) ? join(shown.get(hit)!) : hit);
  for (const hit of hits) {
    const repeated = findRepeated(hit, parts.get(hit._id) ?? []);
    if (!repeated) continue;
    const { part, isLonger } = repeated;
    const [left, kept] = isLonger || places.get(part)! < places.get(hit)! ? [hit, part] : [part, hit];
    // Damaged data may lead in a circle.
    if (!shown.has(left) && join(kept) !== left) shown.set(left, kept);
  }
  return [...new Set(hits.map(join))];
}

/** Texts also repeat the titles above them. */
function findRepeated({ said, excerpt }: Hit, parts: readonly Hit[]) {
  const same = parts.find((part) => textOf(part.excerpt) === textOf(excerpt));
  if (same) return { part: same, isLonger: false };
  if (!said?.isMessage) return undefined;
  const repeated = findRepeatedPart(
    said.text,
    parts.flatMap((hit) => (hit.said ? { ...hit.said, hit } : [])),
  );
  return repeated && { part: repeated.part.hit, isLonger: repeated.isLonger };
}

export const textOf = (pieces: readonly Piece[]): string => pieces.map(({ text }) => text).join("");

/** What an appointment of a mailbox keeps for programs, as people read it. */
function tellEvent({ content, metadata }: UiBlock, document: UiBlock): string | undefined {
  if (!isToldByEvent(content, metadata)) return undefined;
  const event = readCalendarEvent(document.metadata) ?? readInvitation(document.metadata);
  return event
    ? [writeWhenAndWhere(event), ...event.guests, event.folder].filter(Boolean).join(" · ")
    : undefined;
}

/** The text as it is read, unless the match lies in its formatting. */
function readableText(block: UiBlock, search: string): string {
  const { content, metadata } = block;
  const properties = tellNoteProperties(metadata, (line) => holdsMatch(line, search));
  if (properties.length > 0) return properties.join(" · ");
  const text = writeBoxes(writeLine(block));
  // Who speaks stands before the excerpt anyway.
  const readable = text.slice(speakerLineOf(text, metadata).length).trim();
  const line = readContactLine(metadata);
  const told = line ? `${line.label}: ${line.value}` : readable;
  const stored = isMarkup(content, metadata) ? "" : content;
  return [told, text, stored].find((each) => holdsMatch(each, search)) ?? (told || stored);
}

const keyOf = (datastoreId: number, sourceUid: string): string => `${datastoreId}/${sourceUid}`;
