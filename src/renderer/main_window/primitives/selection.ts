import { Store } from "../bridge/store.ts";
import { latinKey, type PressedKey } from "./latin-key.ts";
import { readSelected } from "./read-selected.ts";

export type RowId = number | string;

interface Identified {
  readonly _id: RowId;
}

/** The rows of a list as they stand now. */
export interface SelectableRows<Row extends Identified> {
  readonly count: number;
  /** Undefined for a row that has not come yet. */
  at(index: number): Row | undefined;
  /** Undefined for a row that is gone, or that has not come yet. */
  indexOf(id: RowId): number | undefined;
  /** For lists whose rows come as they are seen: all from one place to another. */
  readAll?(first: number, last: number): Promise<readonly Row[]>;
  /** What is open beside the list is selected with the first that is added to it. */
  readonly openId?: RowId | undefined;
  /** The rows in which the one at this place lies, from the top down. */
  around?(index: number): readonly RowId[];
  readonly below?: RowsBelow<Row> | undefined;
}

/** Where some rows, such as groups, stand for those below them, open or closed: whoever selects one selects these. */
export interface RowsBelow<Row> {
  /** For how many rows all of the list stand. */
  readonly count: number;
  /** For how many it stands. Undefined for a row that stands for itself. */
  countOf(row: Row): number | undefined;
  /** What lies directly in a row, or in none, in the order of the list. */
  read(row?: Row): AsyncIterable<Row>;
}

type Keys = Pick<KeyboardEvent, "ctrlKey" | "metaKey" | "shiftKey">;

export interface Picked<Row> {
  readonly row: Row;
  /** Where it stood when it was selected. */
  readonly index: number;
  /** The rows around it that stand for it. */
  readonly above: readonly RowId[];
  /** Otherwise it was taken out of what is selected around it. */
  readonly isSelected: boolean;
}

export type AllPicked<Row> = ReadonlyMap<RowId, Picked<Row>>;

/** Rows that have not come are read for a selection up to this number. "All" has no limit. */
const MOST_READ = 10_000;

/**
 * Which rows of a list are selected, by `Ctrl` and `Shift` with clicks or keys. Rows are known by their ids, so that
 * they stay selected when others come or go.
 */
export class Selection<Row extends Identified> {
  /** Counts the changes. */
  readonly changes = new Store(0);
  #rows: SelectableRows<Row> = { count: 0, at: () => undefined, indexOf: () => undefined };
  #picked: AllPicked<Row> = new Map();
  /** Everything is selected but what was taken out. */
  #isAll = false;
  /** From here `Shift` selects. */
  #anchor: RowId | undefined;

  follow(rows: SelectableRows<Row>): void {
    this.#rows = rows;
  }

  get count(): number {
    const { below, count, readAll } = this.#rows;
    if (!readAll) return this.#listPresent().length;
    let sum = this.#isAll ? (below?.count ?? count) : 0;
    for (const { row, above, isSelected } of this.#picked.values()) {
      if (isSelected === this.#isSelected(above)) continue;
      sum += (isSelected ? 1 : -1) * (below?.countOf(row) ?? 1);
    }
    return sum;
  }

  /** The rows that are selected, as long as that isn't everything but some. */
  get picked(): readonly Row[] | undefined {
    if (this.#isAll) return undefined;
    return [...this.#picked.values()].flatMap(({ row, isSelected }) => (isSelected ? row : []));
  }

  /** Also rows that have not come are selected with all. Whoever knows the row's place spares the search for it. */
  has(id: RowId | undefined, index?: number): boolean {
    if (id === undefined) return this.#isAll;
    const above = this.#rows.below ? this.#above(index ?? this.#indexOf(id)) : [];
    return this.#isSelected([...above, id]);
  }

  /** Whether what is done with this row is meant for all that is selected. */
  covers(id: RowId | undefined): boolean {
    return this.has(id) && (this.count > 1 || this.#standsForOthers(this.#indexOf(id)));
  }

  /** For a menu on this row. Nothing is done with a row itself that stands for others. */
  aim(index: number): void {
    if (!this.has(this.#rows.at(index)?._id, index)) this.clear();
    if (this.count === 0 && this.#standsForOthers(index)) this.#selectTo(index, index, false);
  }

  /** Answers whether the click selects. Any other one is for the row alone, and ends the selection. */
  click(index: number, { ctrlKey, metaKey, shiftKey }: Keys): boolean {
    const isAdding = ctrlKey || metaKey;
    // As long as nothing is selected, a range begins with what is open.
    const start = this.#indexOf(this.#anchor ?? (this.count === 0 ? this.#rows.openId : undefined));
    if (shiftKey) this.#selectTo(index, start ?? index, isAdding);
    else if (isAdding) this.toggle(index);
    else this.begin(index);
    return shiftKey || isAdding;
  }

  /** For whoever does something with one row: nothing else is selected then, and the next range begins there. */
  begin(index: number): void {
    this.clear();
    this.#anchor = this.#rows.at(index)?._id;
  }

  /** `to` is where the key leads from the active row. Answers whether the key has done all that it is for. */
  press(pressed: Keys & PressedKey, active: number, to?: number): boolean {
    const { key, shiftKey } = pressed;
    const isFar = pressed.ctrlKey || pressed.metaKey;
    if (isFar && latinKey(pressed).toLowerCase() === "a") this.selectAll();
    else if (isFar && key === " ") this.toggle(active);
    else if (key === "Escape" && this.count > 0) this.clear();
    else {
      if (to !== undefined && shiftKey) {
        this.#selectTo(to, this.#indexOf(this.#anchor) ?? active, false);
      } else if (to !== undefined) this.#anchor = undefined;
      return false;
    }
    return true;
  }

  toggle(index: number): void {
    const row = this.#rows.at(index);
    if (!row) return;
    const isNothing = this.count === 0;
    const isAll = this.#isAll && !isNothing;
    const before = isNothing ? this.#pickOpen() : this.#picked;
    const isSelected = !this.#isSelected([...this.#above(index), row._id], before, isAll);
    const picked = new Map(before);
    const pick = { ...this.#pick(row, index), isSelected };
    const isWithin = ({ above }: Picked<Row>) => above.includes(row._id);
    for (const [id, other] of before) if (id === row._id || isWithin(other)) picked.delete(id);
    if (isSelected !== this.#isSelected(pick.above, picked, isAll)) picked.set(row._id, pick);
    // What was taken out would come back with a folder around it, unless that only stands for what is listed in it. Of the
    // folder, the id alone matters then.
    const folders = isSelected || this.#rows.below ? [] : this.#around(index);
    for (const id of folders) {
      picked.delete(id);
      if (isAll) picked.set(id, pick);
    }
    this.#anchor = row._id;
    this.#change(picked, isAll);
  }

  selectAll(): void {
    const { count, readAll } = this.#rows;
    if (readAll) this.#change(new Map(), true);
    else this.#change(this.#pickLoaded(0, count - 1), false);
  }

  readonly clear = (): void => {
    this.#anchor = undefined;
    if (this.#picked.size > 0 || this.#isAll) this.#change(new Map(), false);
  };

  /**
   * Reads what is selected now, in the order of the list, whatever is selected when it is read. Whoever needs only so
   * many of the rows says it.
   */
  hold(): (most?: number) => Promise<readonly Row[]> {
    const rows = this.#rows;
    const picked = this.#picked;
    if (!rows.readAll) {
      const present = inOrder(this.#listPresent());
      return async (most) => present.slice(0, most);
    }
    const isAll = this.#isAll;
    const { below } = rows;
    if (below) return (most) => readSelected(below, picked, isAll, most);
    if (!isAll) return async (most) => inOrder([...picked.values()]).slice(0, most);
    return async (most = rows.count) => {
      const last = Math.min(rows.count, most + picked.size) - 1;
      const all = await rows.readAll!(0, last);
      return all.filter(({ _id }) => picked.get(_id)?.isSelected !== false).slice(0, most);
    };
  }

  #indexOf(id: RowId | undefined): number | undefined {
    return id === undefined ? undefined : this.#rows.indexOf(id);
  }

  #around(index: number | undefined): readonly RowId[] {
    return (index !== undefined && this.#rows.around?.(index)) || [];
  }

  /** Those of them that stand for it. */
  #above(index: number | undefined): readonly RowId[] {
    return this.#rows.below ? this.#around(index) : [];
  }

  #standsForOthers(index: number | undefined): boolean {
    const row = index === undefined ? undefined : this.#rows.at(index);
    return row !== undefined && this.#rows.below?.countOf(row) !== undefined;
  }

  /** By the nearest row that was picked, from the last of these upwards. */
  #isSelected(path: readonly RowId[], picked = this.#picked, isAll = this.#isAll): boolean {
    const nearest = path.findLast((id) => picked.has(id));
    return nearest === undefined ? isAll : picked.get(nearest)!.isSelected;
  }

  #selectTo(index: number, start: number, isAdding: boolean): void {
    this.#anchor = this.#rows.at(start)?._id;
    const end = Math.max(start - MOST_READ + 1, Math.min(index, start + MOST_READ - 1));
    const first = Math.min(start, end);
    const last = Math.max(start, end);
    const before = this.changes.value;
    const others = isAdding ? this.#picked : [];
    const isAll = isAdding && this.#isAll;
    // Of a row that holds the last one, not all is meant.
    const around = this.#around(last);
    const take = (range: AllPicked<Row>) =>
      this.#change(new Map([...others, ...[...range].filter(([id]) => !around.includes(id))]), isAll);
    const loaded = this.#pickLoaded(first, last);
    take(loaded);
    if (loaded.size > last - first || !this.#rows.readAll) return;
    void this.#rows.readAll(first, last).then((rows) => {
      // Something else may have been selected meanwhile.
      if (this.changes.value !== before + 1) return;
      take(new Map(rows.map((row, offset) => [row._id, this.#pick(row, first + offset)])));
    });
  }

  #pick(row: Row, index: number): Picked<Row> {
    return { row, index, above: this.#above(index), isSelected: true };
  }

  #pickLoaded(first: number, last: number): AllPicked<Row> {
    const picked = new Map<RowId, Picked<Row>>();
    for (let index = first; index <= last; index += 1) {
      const row = this.#rows.at(index);
      if (row) picked.set(row._id, this.#pick(row, index));
    }
    return picked;
  }

  #pickOpen(): AllPicked<Row> {
    const index = this.#indexOf(this.#rows.openId);
    return index === undefined ? new Map() : this.#pickLoaded(index, index);
  }

  /** Of a list that is here as a whole, without those that have gone from it. */
  #listPresent(): readonly Picked<Row>[] {
    return [...this.#picked.keys()].flatMap((id) => {
      const index = this.#rows.indexOf(id);
      const row = index === undefined ? undefined : this.#rows.at(index);
      return row ? [this.#pick(row, index!)] : [];
    });
  }

  #change(picked: AllPicked<Row>, isAll: boolean): void {
    this.#picked = picked;
    this.#isAll = isAll;
    this.changes.set((count) => count + 1);
  }
}

const inOrder = <Row>(picked: readonly Picked<Row>[]): readonly Row[] =>
  picked.toSorted((one, other) => one.index - other.index).map(({ row }) => row);
