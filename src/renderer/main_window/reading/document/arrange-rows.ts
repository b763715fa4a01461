import type { Speaker } from "../../../../../shared/reading/speaker.ts";
import type { BranchPath, Fork } from "./branch-tree.ts";
import type { DocumentRow } from "./document-row.ts";
import type { WebSources } from "./web-sources.ts";

/** The rows of a document that are known, by their place in it. */
export type LoadedRows = readonly (DocumentRow | undefined)[];

export interface Folds {
  /** What the reader opened or closed himself, by its id. */
  readonly chosen: ReadonlyMap<number, boolean>;
  /** How many blocks a closed part has, itself included, where that isn't seen from what is loaded. */
  readonly sizes: ReadonlyMap<number, number>;
  /** The way through a conversation that has branches. */
  readonly path?: ShownPath | null;
}

export interface ShownPath extends BranchPath {
  /** Where the other branches lie, as far as that is known: from one place up to the next. */
  readonly gaps: readonly (readonly [start: number, end: number])[];
}

/** A row as it is shown in its place. */
export interface PlacedRow {
  readonly row: DocumentRow;
  readonly index: number;
  readonly indent: number;
  /** The turn that it belongs to. */
  readonly turn: DocumentRow | null;
  readonly hasChildren: boolean;
  /** It is an aside, or lies in one. */
  readonly isQuiet: boolean;
  /** Notes often begin with their title. */
  readonly repeatsTitle: boolean;
  isOpen: boolean;
  /** Tells who speaks, since somebody else did before. */
  hasSpeaker: boolean;
  /** The page of the document that begins with it, but for the first. */
  readonly newPage: number | null;
  /** Of a calendar, the month that begins with it. */
  readonly newMonth: Date | null;
  /** The first of its day. */
  hasDate: boolean;
  /** Other branches begin here, too. */
  fork: Fork | null;
  /** The assistant had answered already. */
  isAnotherAnswer: boolean;
  isTurnEnd: boolean;
  /** The asides that are one line while they are closed. */
  asides: Asides | null;
  /** It isn't shown unless this is opened, or because this shows the same. */
  hiddenBy: PlacedRow | null;
}

export interface Asides {
  readonly head: PlacedRow;
  readonly names: Set<string>;
  count: number;
}

export interface Arrangement {
  readonly places: readonly (PlacedRow | undefined)[];
  /** 1 for each place that isn't shown. */
  readonly hidden: Uint8Array;
  /** Closed parts whose end isn't loaded. */
  readonly endless: readonly number[];
}

/** Decides what is shown of the loaded rows, and how. */
export function arrangeRows(rows: LoadedRows, folds: Folds): Arrangement {
  const arranger = new Arranger(rows, folds);
  for (let index = 0; index < rows.length; index += 1) {
    const row = rows[index];
    if (row) arranger.place(row, index);
    else arranger.passUnknown(index);
  }
  arranger.finish();
  return arranger;
}

class Arranger implements Arrangement {
  readonly places: (PlacedRow | undefined)[];
  readonly hidden: Uint8Array;
  readonly endless: number[] = [];
  readonly #rows: LoadedRows;
  readonly #folds: Folds;
  /** The rows around the current one. */
  readonly #line: PlacedRow[] = [];
  /** The latest asides below a row, by its id. */
  readonly #asides = new Map<number, Asides>();
  #closedEnd = 0;
  #shown: PlacedRow | null = null;
  #speaking: PlacedRow | null = null;
  /** The last who spoke at a known time. */
  #dated: DocumentRow | null = null;
  /** Of the branch that begins, until its first speaker is shown. */
  #fork: Fork | null = null;

  constructor(rows: LoadedRows, folds: Folds) {
    this.#rows = rows;
    this.#folds = folds;
    this.places = new Array(rows.length);
    this.hidden = new Uint8Array(rows.length);
    for (const [start, end] of folds.path?.gaps ?? []) this.hidden.fill(1, start, end);
  }

  place(row: DocumentRow, index: number): void {
    while (this.#line.length > 0 && !isAround(this.#line.at(-1)!, row)) this.#line.pop();
    const { path } = this.#folds;
    this.hidden[index] = Number(path?.hidden.has(row.line[1]!) ?? false);
    if (this.hidden[index]) return;
    this.#fork = path?.forks.get(row.id) ?? this.#fork;
    const parent = this.#line.at(-1) ?? null;
    const place = this.#createPlace(row, index, parent);
    this.places[index] = place;
    this.#line.push(place);
    this.#joinAsides(place, parent);
    if (isEmpty(place)) place.hiddenBy ??= parent;
    if (isClosed(place)) {
      this.#closedEnd = Math.max(this.#closedEnd, index + (this.#folds.sizes.get(row.id) ?? 0));
    }
    if (place.hiddenBy) this.hidden[index] = 1;
    else this.#show(place);
  }

  passUnknown(index: number): void {
    const isClosedPart = index < this.#closedEnd;
    if (isClosedPart) this.hidden[index] = 1;
    if (!this.#rows[index - 1]) return;
    const closed = isClosedPart ? undefined : this.#line.find(isClosed);
    if (closed) this.endless.push(closed.row.id);
    this.finish();
    this.#asides.clear();
    this.#shown = null;
    this.#speaking = null;
    this.#dated = null;
    this.#fork = null;
  }

  finish(): void {
    if (this.#shown) this.#shown.isTurnEnd = true;
  }

  #createPlace(row: DocumentRow, index: number, parent: PlacedRow | null): PlacedRow {
    const hiddenByParent = parent && isClosed(parent) ? parent : null;
    return {
      row,
      index,
      indent: indentOf(row, parent),
      turn: parent?.turn ?? (row.speaker && !row.aside ? row : null),
      hasChildren: (this.#rows[index + 1]?.depth ?? 0) > row.depth,
      isQuiet: row.aside !== null || parent?.isQuiet === true,
      // A conversation often bears the name of its first message, which was said all the same.
      repeatsTitle:
        this.#isFirstText(index) &&
        parent !== null &&
        !parent.row.speaker &&
        !row.speaker &&
        isSameText(row, parent.row),
      isOpen: this.#folds.chosen.get(row.id) ?? (!row.aside || isWithin(parent)),
      newPage: row.page !== null && row.page > (this.#rows[index - 1]?.page ?? 1) ? row.page : null,
      newMonth: findNewMonth(row, this.#findRowBefore(row, index)),
      hasSpeaker: false,
      hasDate: false,
      fork: null,
      isAnotherAnswer: false,
      isTurnEnd: false,
      asides: null,
      hiddenBy: parent?.hiddenBy ?? hiddenByParent,
    };
  }

  /** Files may lie below the event before. */
  #findRowBefore({ event, depth }: DocumentRow, index: number): DocumentRow | undefined {
    let before = index - 1;
    while (event && (this.#rows[before]?.depth ?? 0) > depth) before -= 1;
    return this.#rows[before];
  }

  #isFirstText(index: number): boolean {
    const before = this.#rows[1];
    return index === 1 || (index === 2 && (before?.textType === "frontmatter" || before?.hasText === false));
  }

  /** Asides that follow each other open and close as one. */
  #joinAsides(place: PlacedRow, parent: PlacedRow | null): void {
    const { row } = place;
    const group = parent?.row.id ?? 0;
    if (place.hiddenBy || isEmpty(place) || isWithin(parent)) return;
    if (!row.aside) {
      this.#asides.delete(group);
      return;
    }
    // Another branch begins here, which is told where it can be seen.
    if (this.#fork) this.#asides.delete(group);
    const asides = this.#asides.get(group) ?? { head: place, names: new Set(), count: 0 };
    this.#asides.set(group, asides);
    asides.names.add(row.aside);
    // What a mail quotes is one thing, however many paragraphs it has.
    if (asides.head === place || !this.#rows[0]?.mail) asides.count += 1;
    place.asides = asides;
    place.isOpen = asides.head.isOpen;
    if (place !== asides.head && !place.isOpen) place.hiddenBy = asides.head;
  }

  #show(place: PlacedRow): void {
    const { row, turn } = place;
    if (this.#shown) this.#shown.isTurnEnd = this.#shown.turn !== turn;
    this.#shown = place;
    if (!row.speaker) return;
    const before = this.#speaking?.row;
    place.fork = this.#fork;
    this.#fork = null;
    const isAnswer = row.speaker.side === "assistant" && !this.#folds.path;
    place.isAnotherAnswer = isAnswer && before?.isAnswered === true;
    place.hasSpeaker =
      place.fork !== null ||
      place.isAnotherAnswer ||
      row.moment !== "" ||
      row.isPost ||
      !isSame(before?.speaker, row.speaker) ||
      isLater(before, row);
    place.hasDate = dayOf(this.#dated ?? this.#rows[0]) !== dayOf(row);
    if (row.time !== null) this.#dated = row;
    this.#speaking = place;
  }
}

/** Whether its own text is shown: that of a turn repeats the first of its blocks. */
export function showsText({ row, hasChildren, repeatsTitle }: PlacedRow): boolean {
  const isRepeated = hasChildren && (row.speaker !== null || row.aside !== null);
  return row.hasText && !isRepeated && !repeatsTitle;
}

/** They stand below all that a turn says. */
export function sourcesBelow({ row, turn, isTurnEnd }: PlacedRow): WebSources | null {
  const owner = row.aside ? row : isTurnEnd && turn;
  return owner && owner.sources.list.length > 0 ? owner.sources : null;
}

/** The reader can close what lies below it. */
export const isFoldable = (place: PlacedRow): boolean =>
  place.hasChildren && place.row.depth > 0 && !place.isQuiet && !place.row.speaker && !isRepeatedBelow(place);

/** The blocks below a quote say the same as the quote, and so do the rows and cells of a table. */
export const isRepeatedBelow = ({ row }: PlacedRow): boolean =>
  row.textType === "blockquote" || row.textType === "table";

/** What lies in an aside opens with it. */
const isWithin = (parent: PlacedRow | null): boolean => parent !== null && parent.row.aside !== null;

function isClosed(place: PlacedRow): boolean {
  return !place.isOpen || isRepeatedBelow(place);
}

function isEmpty(place: PlacedRow): boolean {
  const { depth, attachments, sources, isSilent, moment } = place.row;
  const hasMore = place.hasChildren || attachments.length > 0 || sources.list.length > 0 || moment !== "";
  return depth > 0 && (isSilent || (!hasMore && !showsText(place)));
}

function isAround({ row: { id, depth } }: PlacedRow, row: DocumentRow): boolean {
  return depth < row.depth && row.line[depth] === id;
}

/** What lies below a heading or in a turn isn't indented; what lies in a list or an outline is. */
function indentOf({ textType, level, depth }: DocumentRow, parent: PlacedRow | null): number {
  const own = textType === "listItem" ? level : 0;
  if (!parent || depth < 2) return own;
  const { row, indent, repeatsTitle } = parent;
  const isFlat =
    repeatsTitle || row.textType === "heading" || row.speaker !== null || row.aside !== null || row.isEntry;
  return Math.max(own, indent + (isFlat ? 0 : 1));
}

function isSameText({ source }: DocumentRow, other: DocumentRow): boolean {
  return source.replace(/^#+ /, "").trim() === other.source.trim();
}

function isSame(before: Speaker | null | undefined, speaker: Speaker): boolean {
  return before?.side === speaker.side && before.name === speaker.name;
}

function findNewMonth({ event }: DocumentRow, before: DocumentRow | undefined): Date | null {
  if (!event?.start || !before) return null;
  return monthOf(before.event?.start) === monthOf(event.start) ? null : event.start;
}

const monthOf = (time: Date | null | undefined): string =>
  time ? `${time.getFullYear()}-${time.getMonth()}` : "";

/** Messages that follow each other at once need no second look at the clock. */
const PAUSE_MS = 60 * 60 * 1000;

function isLater(before: DocumentRow | undefined, row: DocumentRow): boolean {
  return before?.time != null && row.time !== null && row.time - before.time > PAUSE_MS;
}

function dayOf(row: DocumentRow | undefined): string {
  return row?.time ? new Date(row.time).toDateString() : "";
}
