import { Store } from "../../bridge/store.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { toDayText } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { findNextEvent } from "../calendar/next-event.ts";
import { foldMail } from "../mail/fold-mail.ts";
import { fetchAnswered } from "../messages/fetch-answered.ts";
import {
  type Arrangement,
  arrangeRows,
  isFoldable,
  isRepeatedBelow,
  type PlacedRow,
  type ShownPath,
  showsText,
} from "./arrange-rows.ts";
import { DocumentBranches } from "./document-branches.ts";
import { DocumentReader, type Reading } from "./document-reader.ts";
import { type TextForm, writeRows } from "./document-text.ts";
import { DocumentWindow, type ReadingPlace } from "./document-window.ts";
import type { OpenedPart } from "./long-content.tsx";
import type { NextPlace } from "./reading-places.ts";

/** Where to begin reading: at a block that somebody looks for, or where the reader was. */
export interface ReadingStart {
  readonly at?: number | undefined;
  readonly place?: ReadingPlace | undefined;
}

/** Room for who says it. */
const SHOWN_BELOW_EDGE_PX = 96;
const STEP_BELOW_EDGE_PX = 8;
const MARKED_MS = 1800;
/** A conversation that is shown before its branches are known has to be shown again. */
const BRANCHES_PATIENCE_MS = 150;

/** A document that is being read: what is known of it, what is open in it, and where its reader is. */
export class OpenDocument {
  readonly rootId: number;
  readonly reader: DocumentReader;
  readonly branches: DocumentBranches;
  readonly window = new DocumentWindow();
  /** The block that the reader was just led to. */
  readonly marked = new Store<number | null>(null);
  /** The one that was looked for, as long as the reader isn't led to another. */
  readonly sought = new Store<number | null>(null);
  readonly openedParts = new Map<number, OpenedPart>();
  readonly #database: string;
  readonly #chosen = new Map<number, boolean>();
  #places: Arrangement["places"] = [];
  #hidden: Arrangement["hidden"] = new Uint8Array();
  #isReady = false;
  #edition = 0;
  #path: ShownPath | null = null;
  #markTimer = 0;
  /** The block that somebody was led to last. */
  #ledTo: number | null = null;
  #ways = 0;

  constructor(database: string, rootId: number) {
    this.rootId = rootId;
    this.#database = database;
    this.reader = new DocumentReader(database, rootId);
    this.branches = new DocumentBranches(database, rootId, this.reader);
    this.reader.state.subscribe(() => this.#arrange());
    this.branches.path.subscribe(() => this.#arrange());
    this.window.visible.subscribe(() => this.reader.want(this.window.visible.value));
  }

  /** The reader isn't yet where he is being led. */
  get isOnTheWay(): boolean {
    return this.#ways > 0;
  }

  /** Reads it, or reads it again after it has changed. Whoever reads already stays where he is. */
  open(start: ReadingStart): Promise<void> {
    return this.#follow(() => this.#open(start));
  }

  async #open({ at, place }: ReadingStart): Promise<void> {
    const { place: current } = this.window;
    const target = at === undefined ? undefined : { id: at, offset: SHOWN_BELOW_EDGE_PX };
    const begin = current ?? place ?? target;
    const found = begin && (await this.reader.findPlace(begin.id));
    // What stood there has been deleted.
    if (found === null && begin === place) return this.#open({ at });
    const index = found ?? 0;
    // Before anything is drawn, or its beginning would be seen for a moment.
    if (begin && !current) this.window.show(begin);
    await this.reader.open({ first: index, last: index });
    const isLed = current || place || (at !== undefined && at !== this.rootId);
    const ownBeginning = isLed ? undefined : await this.#findOwnBeginning();
    void this.#loadTop();
    await this.#learnBranches();
    if (begin) this.#followBranchTo(index);
    if (current) return;
    if (ownBeginning !== undefined) this.#beginAt(ownBeginning);
    else if (place) {
      if (at !== undefined) await this.#unfold(at);
      this.#reveal(index);
    } else if (at !== undefined) await this.show(at);
  }

  /** Still where a link to a block has led. */
  isStillAt(blockId: number | undefined): boolean {
    return this.#ledTo === blockId && this.window.isAtSought;
  }

  /** Where to begin at the next visit of whoever leaves here. */
  nextPlace(place: ReadingPlace): NextPlace {
    const rows = this.reader.state.value?.rows ?? [];
    const [root] = rows;
    // Whoever has seen the latest messages looks for the latest.
    if (root?.isChat && this.window.visible.value.last === rows.length - 1) return null;
    if (root?.isCalendar) return { ...place, day: toDayText(Date.now()) };
    return place;
  }

  /** Where a document is best read from, unless that is its top. */
  async #findOwnBeginning(): Promise<number | undefined> {
    const { rows } = this.reader.state.value!;
    const [root] = rows;
    if (!root?.isChat && !root?.isCalendar) return undefined;
    try {
      const next = root.isCalendar ? await findNextEvent(this.#database, root.id) : undefined;
      const index = (next !== undefined && (await this.reader.findPlace(next))) || rows.length - 1;
      await this.reader.load(index);
      return index;
    } catch (error) {
      writeLog("warn", "The place where to begin reading could not be found", { error });
      return undefined;
    }
  }

  /** At the end of the document, the last rows fill the window. */
  #beginAt(index: number): void {
    const place = this.#places.findLast((each) => each && each.index <= index && !this.#hidden[each.index]);
    if (place) this.window.show({ id: place.row.id, offset: STEP_BELOW_EDGE_PX });
  }

  /** Its title stands above all of it. The files of a mail come last, and are listed at the top. */
  async #loadTop(): Promise<void> {
    await orTell(async () => {
      await this.reader.load(0);
      const { rows } = this.reader.state.value!;
      if (rows[0]?.mail?.hasFiles) await this.reader.load(rows.length - 1);
    });
  }

  async #learnBranches(): Promise<void> {
    // Without them, everything is shown.
    const learning = this.branches.learn().catch((error: unknown) => {
      writeLog("warn", "The branches of a conversation could not be read", { error });
    });
    if (this.#isReady) return;
    await Promise.race([learning, pause(BRANCHES_PATIENCE_MS)]);
    this.#isReady = true;
    this.#arrange();
  }

  go({ at, place }: ReadingStart): Promise<void> {
    return this.#follow(async () => {
      if (place && at !== undefined) await this.#unfold(at);
      if (place) await orTell(() => this.#lead(place.id, place.offset));
      else if (at !== undefined) await this.show(at);
    });
  }

  async #follow(way: () => Promise<void>): Promise<void> {
    this.#ways += 1;
    try {
      await way();
    } finally {
      this.#ways -= 1;
    }
  }

  /** Leads the reader to a block, whatever has to be opened for it, and marks it. */
  async show(id: number): Promise<void> {
    await orTell(async () => {
      const place = await this.#lead(id, SHOWN_BELOW_EDGE_PX);
      if (this.#ledTo !== id) return;
      if (!place) return notify("info", "That part is no longer in this document.");
      // The files of a mail are listed above its text.
      if (place.repeatsTitle && place.row.id !== id) return;
      this.#openAside(place);
      const soughtId = this.#seek(place);
      this.window.show({ id: soughtId, offset: SHOWN_BELOW_EDGE_PX }, { isSought: true });
      this.#mark(soughtId);
    });
  }

  /** For links, which have nothing to wait for. */
  readonly lead = (id: number): void => void this.show(id);

  readonly toggle = (place: PlacedRow): void => {
    const { row, isOpen } = place.asides?.head ?? place;
    this.#chosen.set(row.id, !isOpen);
    this.#arrange();
  };

  /** The heights on the way there are only estimated: the last block leads to the end. */
  async goToEnd(): Promise<void> {
    await orTell(() => this.reader.load(this.#hidden.lastIndexOf(0)));
    const place = this.#places.findLast((candidate) => candidate && !candidate.hiddenBy);
    if (place) this.window.show({ id: place.row.id, offset: 0 });
  }

  /** Closes what lies below a block, or opens it. */
  fold(id: number, isClosed: boolean): void {
    const place = this.#places.find((candidate) => candidate?.row.id === id);
    if (place && (place.asides || isFoldable(place)) && place.isOpen === isClosed) this.toggle(place);
  }

  /** Where the reader is, in the order of the text. */
  get visibleKey(): string {
    return this.#places[this.window.visible.value.first]?.row.key ?? "";
  }

  /** Goes to the next turn or heading, or to the one before. */
  step(direction: 1 | -1, from: number | null): number | null {
    const places = this.#places;
    const current = from === null ? -1 : places.findIndex((place) => place?.row.id === from);
    const { first, last } = this.window.visible.value;
    const isNear = current >= first && current <= last;
    for (let index = isNear ? current + direction : first; index in this.#hidden; index += direction) {
      const place = places[index];
      if (this.#hidden[index]) continue;
      if (!place) break;
      if (!isStop(place)) continue;
      this.window.show({ id: place.row.id, offset: STEP_BELOW_EDGE_PX });
      return place.row.id;
    }
    return null;
  }

  /** Shows another branch from here on. What begins it takes the place of what is there. */
  readonly changeBranch = async (from: PlacedRow, turnId: number): Promise<void> => {
    await orTell(async () => {
      const index = await this.reader.findPlace(turnId);
      if (index === null) return;
      await this.reader.load(index);
      const offset = this.window.offsetOf(from);
      this.#followBranchTo(index);
      const place = this.#places.find((candidate) => candidate?.fork?.shown === turnId);
      if (place) this.window.show({ id: place.row.id, offset });
    });
  };

  /** Does so at the first turn in sight that has another version in this direction. */
  stepBranch(direction: 1 | -1): void {
    const { first, last } = this.window.visible.value;
    for (const place of this.#places.slice(first, last + 1)) {
      if (!place?.fork) continue;
      const { turns, shown } = place.fork;
      const turnId = turns[turns.indexOf(shown) + direction];
      if (turnId !== undefined) return void this.changeBranch(place, turnId);
    }
    notify("info", `Nothing in sight has ${direction > 0 ? "a later" : "an earlier"} version.`);
  }

  async copy(id: number, form: TextForm, reading: Reading): Promise<void> {
    const rows = await this.reader.readPart(id, undefined, reading);
    const hidden = this.branches.path.value?.hidden;
    const shown = rows.filter(({ line }) => !hidden?.has(line[1]!));
    const answered = await fetchAnswered(this.#database, shown, reading.signal);
    const text = writeRows(shown, form, answered);
    await untilFocused(reading.signal);
    await navigator.clipboard.writeText(text);
  }

  async #lead(id: number, offset: number): Promise<PlacedRow | undefined> {
    this.#ledTo = id;
    const index = await this.reader.findPlace(id);
    if (index === null) return undefined;
    await this.reader.load(index);
    // Somebody who types a search is led on before the first place is known.
    if (this.#ledTo !== id) return undefined;
    this.#followBranchTo(index);
    const place = this.#reveal(index);
    if (place) this.window.show({ id: place.row.id, offset });
    return place;
  }

  /** For whoever comes back to near a block: it is open again, as it was. */
  async #unfold(id: number): Promise<void> {
    await orTell(async () => {
      const index = await this.reader.findPlace(id);
      if (index === null) return;
      await this.reader.load(index);
      const place = this.#reveal(index);
      if (!place) return;
      this.#openAside(place);
      this.#seek(place);
    });
  }

  #seek(place: PlacedRow): number {
    // A turn shows the text of its blocks.
    const { id } = (showsText(place) ? place : (this.#places[place.index + 1] ?? place)).row;
    this.sought.set(id);
    return id;
  }

  #openAside(place: PlacedRow): void {
    if (place.asides && !place.isOpen) this.toggle(place);
  }

  #followBranchTo(index: number): void {
    const turnId = this.reader.state.value?.rows[index]?.line[1];
    if (turnId !== undefined) this.branches.show(turnId);
  }

  #reveal(index: number): PlacedRow | undefined {
    const place = this.#places[index];
    const by = place?.hiddenBy;
    if (!by) return place;
    if (by.isOpen || isRepeatedBelow(by)) return this.#reveal(by.index);
    this.#chosen.set(by.row.id, true);
    this.#arrange();
    return this.#reveal(index);
  }

  #mark(id: number): void {
    window.clearTimeout(this.#markTimer);
    this.marked.set(id);
    this.#markTimer = window.setTimeout(() => this.marked.set(null), MARKED_MS);
  }

  #arrange(): void {
    const { value: state } = this.reader.state;
    if (!state || !this.#isReady) return;
    const path = this.branches.path.value;
    const arrangement = arrangeRows(foldMail(state.rows), { chosen: this.#chosen, sizes: state.sizes, path });
    const isMoved = state.edition !== this.#edition || path !== this.#path;
    this.#edition = state.edition;
    this.#path = path;
    this.#places = arrangement.places;
    this.#hidden = arrangement.hidden;
    this.window.arrange(arrangement, isMoved);
    for (const id of arrangement.endless) void this.reader.measure(id);
  }
}

const pause = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs));

async function orTell(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    notify("error", `That part could not be read. ${explainBriefly(error)}`);
  }
}

function isStop(place: PlacedRow): boolean {
  const { row, turn, asides, hasSpeaker, isQuiet } = place;
  const isSaidOrWritten = turn === row || (turn === null && !isQuiet);
  return hasSpeaker || asides?.head === place || (isSaidOrWritten && showsText(place));
}

/** The clipboard takes nothing from a window in the background, where one may well have gone meanwhile. */
async function untilFocused(signal: AbortSignal): Promise<void> {
  if (document.hasFocus()) return;
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  window.addEventListener("focus", resolve, { once: true });
  signal.addEventListener("abort", () => reject(signal.reason), { once: true });
  await promise;
}
