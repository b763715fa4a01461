import type { FtsSearchResponse } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { withItemNumber } from "../../../../shared/documents/item-number.ts";
import { documentOf } from "../../../../shared/reading/document-of.ts";
import { repeatsTitle } from "../../../../shared/reading/repeats-title.ts";
import { readSpeaker, readSpeakerAbove, speakerLineOf } from "../../../../shared/reading/speaker.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { toLocalDay } from "../../../../shared/reading/to-local-day.ts";
import type { Piece } from "../../../../shared/search/cut-excerpt.ts";
import { writeBoxes } from "../content/components/read-component.ts";
import { findMatches, spellAsIn } from "../content/find-matches.ts";
import { writeWhenAndWhere } from "../reading/calendar/event-time.ts";
import { isToldByEvent, readEvent } from "../reading/calendar/read-event.ts";
import { nameLinkedNotes } from "../reading/document/link-notes.ts";
import { senderOf } from "../reading/sender-of.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import { nameEntry } from "../sources/name-entry.ts";
import { nameSource } from "../sources/name-source.ts";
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
    /** When and where an appointment is. */
    readonly appointment?: string;
  };
  /** Found in the document's title, or in a text that only repeats it. */
  readonly isTitle: boolean;
  readonly excerpt: readonly Piece[];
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

const MARKER = /\uFFFC/g;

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
    const isInText = matchedColumns.includes("content") || propertyMatches.length === 0;
    const text = tellEvent(row, document) ?? readableText(row, search);
    const excerpt = takeExcerpt(text, search);
    const title = titleOf(document);
    const event = readEvent(document.metadata);
    const speaker =
      path.map(({ metadata }) => readSpeaker(metadata)?.name || readSpeakerAbove(metadata)).findLast(Boolean) ||
      senderOf(document);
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
        ...(event && { appointment: writeWhenAndWhere(event) }),
      },
      isTitle: repeatsTitle(text, title) || (document === row && !saysMore(excerpt, title, search)),
      excerpt,
      ...(search !== typed && { spelling: search }),
      speaker: speaker && textOf(excerpt).startsWith(speaker) ? undefined : speaker,
      // A part often has no time of its own, such as a file of a mail.
      time:
        event?.start?.getTime() ??
        (toLocalDay(Number(row.createdTime) || Number(document.createdTime)) || undefined),
      properties: isInText
        ? []
        : propertyMatches.map(({ key, value }) => ({ key, value: takeExcerpt(value, search) })),
    };
  });
}

/** A post is called by its first words, and may be found by others. */
const saysMore = (excerpt: readonly Piece[], title: string, search: string): boolean =>
  excerpt.some(({ isMatch }) => isMatch) && findMatches(title, search).length === 0;

/** A message repeats its first paragraph, which is a block as well. */
export function withoutRepetitions(hits: readonly Hit[]): Hit[] {
  const messages = new Set<string>();
  const paragraphs = new Set<string>();
  return hits.filter(({ _id, container, excerpt }) => {
    const text = textOf(excerpt);
    if (messages.has(`${container} ${text}`) || paragraphs.has(`${_id} ${text}`)) return false;
    messages.add(`${_id} ${text}`);
    paragraphs.add(`${container} ${text}`);
    return true;
  });
}

export const textOf = (pieces: readonly Piece[]): string => pieces.map(({ text }) => text).join("");

/** What an appointment of a mailbox keeps for programs, as people read it. */
function tellEvent({ content, metadata }: UiBlock, appointment: UiBlock): string | undefined {
  const { processed_data = {} } = metadata as { processed_data?: Readonly<Record<string, unknown>> };
  if (!isToldByEvent(content, processed_data)) return undefined;
  const event = readEvent(appointment.metadata);
  return event
    ? [writeWhenAndWhere(event), ...event.guests, event.folder].filter(Boolean).join(" · ")
    : undefined;
}

/** The text as it is read, unless the match lies in its formatting. */
function readableText({ content, offsetContent, metadata }: UiBlock, search: string): string {
  const text = offsetContent.text.replace(MARKER, " ").trim();
  // Who speaks stands before the excerpt anyway.
  const said = text.slice(speakerLineOf(text, metadata).length).trim();
  const readable = withItemNumber(writeBoxes(nameLinkedNotes(said, metadata)), metadata);
  const candidates = [readable, text, content];
  return candidates.find((each) => findMatches(each, search).length > 0) ?? (readable || content);
}

const keyOf = (datastoreId: number, sourceUid: string): string => `${datastoreId}/${sourceUid}`;
