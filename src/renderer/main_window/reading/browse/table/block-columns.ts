/*
 * Describes the columns in which blocks can be shown, and turns a block into the text of each
 * cell. A cell shows the result of textOf, while copying prefers fullTextOf where a column has
 * one. The helpers for times and dates build columns that differ only in field and label, and the
 * functions at the end shorten, clean or format what the columns show.
 */
import { toEventTime } from "../../../../../../shared/calendar/event-time.ts";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { isMarkup } from "../../../../../../shared/reading/is-markup.ts";
import { nameSource } from "../../../../../../shared/reading/name-source.ts";
import { tellNoteProperties } from "../../../../../../shared/reading/note-properties.ts";
import { readListedText } from "../../../../../../shared/reading/read-listed-text.ts";
import { toLocalDay } from "../../../../../../shared/reading/to-local-day.ts";
import { writeLine } from "../../../../../../shared/reading/write-line.ts";
import { writeText } from "../../../../../../shared/reading/write-text.ts";
import { formatDay, formatMoment } from "../../../formats/times.ts";
import { senderOf } from "../../sender-of.ts";
import { nameType } from "./name-type.ts";

export type ColumnKind = "text" | "time" | "number" | "flag" | "source" | "link-state";

export interface BlockColumn {
  /** The field by which the main part sorts and filters. */
  readonly id: string;
  readonly label: string;
  readonly kind: ColumnKind;
  readonly width: number;
  /** As the cell shows it. */
  readonly textOf: (block: UiBlock) => string;
  /** For copying, where that is more. */
  readonly fullTextOf?: (block: UiBlock) => string;
  readonly isSortable?: boolean;
  readonly isFilterable?: boolean;
  readonly isHiddenAtFirst?: boolean;
}

/**
 * The cell looks a state up here without a fallback, so a new state needs its name in this list.
 */
export const LINK_STATES: Readonly<Record<string, string>> = {
  ready: "Reachable",
  not_found: "Not found",
  blocked: "Blocked",
  timeout: "Timed out",
  unsupported: "No preview",
  error: "Failed",
};

/**
 * Both fields hold a Date. The cell shows the day, and copying gives the moment.
 */
const time = (id: "createdTime" | "editedTime", label: string): BlockColumn => ({
  id,
  label,
  kind: "time",
  width: 130,
  isSortable: true,
  isFilterable: true,
  textOf: (block) => toDay(block[id].getTime()),
  fullTextOf: (block) => toMoment(block[id].getTime()),
});

/**
 * Unlike the created and edited times, these are looked up by id among the block's date fields and
 * may be missing, which leaves the cell empty.
 */
const date = (id: "startDate" | "endDate", label: string): BlockColumn => ({
  id,
  label,
  kind: "time",
  width: 130,
  isSortable: true,
  isFilterable: true,
  isHiddenAtFirst: true,
  textOf: (block) => writeDate(block, id, formatDay),
  fullTextOf: (block) => writeDate(block, id, formatMoment),
});

/**
 * The functions toLine and toWholeText are read while this array is being built. That works
 * because function declarations are hoisted; as constants further down they would throw here.
 */
export const BLOCK_COLUMNS: readonly BlockColumn[] = [
  {
    id: "content",
    label: "Text",
    kind: "text",
    width: 230,
    isSortable: true,
    isFilterable: true,
    textOf: toLine,
    fullTextOf: toWholeText,
  },
  // Shown where the kinds of sources have one.
  { id: "from", label: "From", kind: "text", width: 130, textOf: senderOf },
  { id: "type", label: "Type", kind: "text", width: 110, textOf: nameType },
  {
    id: "datastoreId",
    label: "Source",
    kind: "source",
    width: 160,
    isSortable: true,
    isFilterable: true,
    textOf: ({ datastoreName }) => nameSource(datastoreName),
  },
  {
    id: "folder",
    label: "Folder",
    kind: "text",
    width: 130,
    isFilterable: true,
    // Two folders a and b give "a, b", and a block without folders gives an empty cell.
    textOf: ({ folders = [] }) => folders.join(", "),
  },
  time("editedTime", "Edited"),
  time("createdTime", "Created"),
  date("startDate", "Starts"),
  date("endDate", "Ends"),
  {
    id: "bookmarkUrl",
    label: "Link",
    kind: "text",
    width: 260,
    isFilterable: true,
    isHiddenAtFirst: true,
    textOf: ({ bookmarkUrl }) => bookmarkUrl ?? "",
  },
  {
    id: "linkPreviewStatus",
    label: "Link state",
    kind: "link-state",
    width: 120,
    isFilterable: true,
    isHiddenAtFirst: true,
    // Without a state the cell stays empty, so the lookup happens only for blocks that have one.
    textOf: ({ linkPreviewStatus: state }) => (state ? LINK_STATES[state]! : ""),
  },
  {
    id: "isEntry",
    label: "Entry",
    kind: "flag",
    width: 80,
    isFilterable: true,
    isHiddenAtFirst: true,
    textOf: ({ isEntry }) => (isEntry ? "Yes" : "No"),
  },
  {
    id: "sequence",
    label: "Position",
    kind: "number",
    width: 100,
    isSortable: true,
    isFilterable: true,
    isHiddenAtFirst: true,
    textOf: ({ sequence }) => String(sequence),
  },
  {
    id: "sourceUid",
    label: "Id in the source",
    kind: "text",
    width: 260,
    isSortable: true,
    isFilterable: true,
    isHiddenAtFirst: true,
    textOf: ({ sourceUid }) => sourceUid,
  },
];

/** Those whose blocks share so few values that they can be listed. */
export const GROUP_FIELDS: Readonly<Record<string, string>> = {
  datastoreId: "Source",
  isEntry: "Entries and their parts",
};

/**
 * Counts characters of the finished line; twice as many are taken from the block before
 * formatting.
 */
const LONGEST_LINE = 200;

/** The beginning of the text as it is read: without the signs that format it, and in one line. */
function toLine(block: UiBlock): string {
  const { offsetContent, metadata } = block;
  // Cutting to 400 characters first keeps the work small for very long blocks, and leaves room for
  // signs and spaces that fall away before the cut to 200.
  const [content, text] = [block.content, offsetContent.text].map((each) => each.slice(0, 2 * LONGEST_LINE));
  const beginning = { content: content!, offsetContent: { ...offsetContent, text: text! }, metadata };
  // Properties of a note come first, then the written line, then the plain content. An empty
  // string counts as nothing here, so the next one gets its turn.
  const line = tellNoteProperties(metadata).join(" · ") || writeLine(beginning) || plainContentOf(beginning);
  // Line breaks and runs of spaces shrink to one space before the cut, so they don't use up the
  // 200 characters.
  return line.replace(/\s+/g, " ").trim().slice(0, LONGEST_LINE);
}

/**
 * Nothing is cut here, as this goes to the clipboard. Where the written text is empty, the content
 * stands in, unless it's mere markup.
 */
function toWholeText(block: UiBlock): string {
  return writeText(readListedText(block)) || plainContentOf(block);
}

/** An empty line of a note is nothing but markup. */
const plainContentOf = ({ content, metadata }: Pick<UiBlock, "content" | "metadata">): string =>
  isMarkup(content, metadata) ? "" : content;

// Sources without times give the beginning of all time.
const toDay = (value: number) => (value ? formatDay(toLocalDay(value)) : "");
const toMoment = (value: number) => (value ? formatMoment(toLocalDay(value)) : "");

/**
 * The caller chooses between day and moment by the function it passes. Only undefined counts as
 * missing, so a date of 0 would still be formatted, unlike in toDay.
 */
function writeDate({ dateFields, metadata }: UiBlock, id: string, format: (time: number) => string): string {
  const date = dateFields[id];
  return date === undefined ? "" : format(toEventTime(date, dateFields, metadata));
}
