import type { DocumentRow, Speaker } from "./document-row.ts";

/** The rows of a document that are known, by their place in it. */
export type LoadedRows = readonly (DocumentRow | undefined)[];

export interface Folds {
  /** What the reader opened or closed himself, by its id. */
  readonly chosen: ReadonlyMap<number, boolean>;
  /** How many blocks a closed part has, itself included, where that isn't seen from what is loaded. */
  readonly sizes: ReadonlyMap<number, number>;
}

/** A row as it is shown in its place. */
export interface PlacedRow {
  readonly row: DocumentRow;
  readonly index: number;
  readonly indent: number;
  /** The turn that it belongs to. */
  readonly turn: PlacedRow | null;
  /** Tells who speaks, where somebody else did before. */
  hasSpeaker: boolean;
  /** The assistant had answered already. */
  isAnotherAnswer: boolean;
  isTurnEnd: boolean;
  hasChildren: boolean;
  isOpen: boolean;
  /** The line that stands for this row and the asides after it. */
  asides: AsideLine | null;
  /** Not shown, unless this is opened; or shown already by this. */
  hiddenBy: PlacedRow | null;
}

interface AsideLine {
  readonly names: string[];
  count: number;
}

export interface Arrangement {
  readonly places: readonly (PlacedRow | undefined)[];
  /** 1 for each place that isn't shown. */
  readonly hidden: Uint8Array;
  /** Closed parts whose end isn't loaded. */
  readonly endless: readonly number[];
}

/** Some text that its container repeats. */
const REPEATING = ["blockquote", "callout", "table"];

/** Decides what is shown of the loaded rows, and how. */
export function arrangeRows(rows: LoadedRows, { chosen, sizes }: Folds): Arrangement {
  const places: (PlacedRow | undefined)[] = new Array(rows.length);
  const hidden = new Uint8Array(rows.length);
  const endless: number[] = [];
  /** The rows around the current one. */
  const line: PlacedRow[] = [];
  let closedEnd = 0;
  /** The latest line of asides among the children of a row. */
  let asides = new Map<number, PlacedRow>();
  let shown: PlacedRow | undefined;
  let answered: PlacedRow | undefined;

  for (let index = 0; index < rows.length; index += 1) {
    const row = rows[index];
    if (!row) {
      const isEndless = index >= closedEnd && rows[index - 1] !== undefined;
      const closed = isEndless ? line.find(isClosed) : undefined;
      if (closed) endless.push(closed.row.id);
      hidden[index] = Number(index < closedEnd);
      asides = new Map();
      shown = undefined;
      answered = undefined;
      continue;
    }
    while (line.length > 0 && !isAround(line.at(-1)!, row)) line.pop();
    const parent = line.at(-1);
    const place = placeRow(row, index, parent);
    places[index] = place;
    place.hasChildren = (rows[index + 1]?.depth ?? 0) > row.depth;
    place.isOpen = chosen.get(row.id) ?? !row.aside;
    place.hiddenBy = parent ? (parent.hiddenBy ?? (isClosed(parent) ? parent : null)) : null;
    if (!place.hiddenBy) joinAsides(place, parent);
    if (isEmpty(place)) place.hiddenBy ??= parent ?? null;
    line.push(place);
    if (isClosed(place)) closedEnd = Math.max(closedEnd, index + (sizes.get(row.id) ?? 0));
    if (place.hiddenBy) hidden[index] = 1;
    else show(place);
  }
  if (shown) shown.isTurnEnd = true;
  return { places, hidden, endless };

  /** Asides that follow each other are one line while they are closed. */
  function joinAsides(place: PlacedRow, parent: PlacedRow | undefined): void {
    const { row } = place;
    const group = row.depth > 0 ? row.line[row.depth - 1]! : 0;
    if (!row.aside) {
      asides.delete(group);
      return;
    }
    if (parent?.row.aside || isEmpty(place)) return;
    const head = asides.get(group);
    if (!head) {
      asides.set(group, place);
      place.asides = { names: [row.aside], count: 1 };
      return;
    }
    head.asides!.count += 1;
    if (!head.asides!.names.includes(row.aside)) head.asides!.names.push(row.aside);
    place.isOpen = head.isOpen;
    if (!head.isOpen) place.hiddenBy = head;
  }

  function show(place: PlacedRow): void {
    const { row } = place;
    if (shown) shown.isTurnEnd = shown.turn !== place.turn;
    shown = place;
    if (!row.speaker || row.aside) return;
    place.isAnotherAnswer = row.speaker.side === "assistant" && answered?.row.isAnswered === true;
    place.hasSpeaker = place.isAnotherAnswer || !isSame(answered?.row.speaker, row.speaker);
    answered = place;
  }
}

function placeRow(row: DocumentRow, index: number, parent: PlacedRow | undefined): PlacedRow {
  const place: PlacedRow = {
    row,
    index,
    indent: indentOf(row, parent),
    turn: null,
    hasSpeaker: false,
    isAnotherAnswer: false,
    isTurnEnd: false,
    hasChildren: false,
    isOpen: true,
    asides: null,
    hiddenBy: null,
  };
  return Object.assign(place, { turn: row.speaker && !row.aside ? place : (parent?.turn ?? null) });
}

/** What lies below a heading or in a turn isn't indented; what lies in a list or an outline is. */
function indentOf({ textType, level, depth }: DocumentRow, parent: PlacedRow | undefined): number {
  const own = textType === "listItem" ? level : 0;
  if (!parent || depth < 2) return own;
  const { row, indent } = parent;
  const isFlat = row.textType === "heading" || row.speaker !== null || row.entity === "Conversation";
  return Math.max(own, indent + (isFlat ? 0 : 1));
}

function isClosed({ isOpen, row }: PlacedRow): boolean {
  return !isOpen || REPEATING.includes(row.textType);
}

/** A turn's own text repeats the first of its blocks. */
export function showsText({ row, hasChildren }: PlacedRow): boolean {
  const isRepeated = hasChildren && (row.speaker !== null || row.aside !== null);
  return row.hasText && !isRepeated;
}

function isEmpty(place: PlacedRow): boolean {
  return place.row.depth > 0 && !place.hasChildren && !showsText(place) && !place.row.attachments;
}

function isSame(before: Speaker | null | undefined, speaker: Speaker): boolean {
  return before?.side === speaker.side && before.name === speaker.name;
}

function isAround({ row: { id, depth } }: PlacedRow, row: DocumentRow): boolean {
  return depth < row.depth && row.line[depth] === id;
}
