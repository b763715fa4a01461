import { Store } from "../bridge/store.ts";
import { latinKey, type PressedKey } from "./latin-key.ts";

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
}

type Keys = Pick<KeyboardEvent, "ctrlKey" | "metaKey" | "shiftKey">;

interface Picked<Row> {
  readonly row: Row;
  /** Where it stood when it was selected. */
  readonly index: number;
}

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
  #picked: ReadonlyMap<RowId, Picked<Row>> = new Map();
  /** Everything is selected but what was picked. */
  #isAllBut = false;
  /** From here `Shift` selects. */
  #anchor: RowId | undefined;

  follow(rows: SelectableRows<Row>): void {
    this.#rows = rows;
  }

  get count(): number {
    if (this.#isAllBut) return this.#rows.count - this.#picked.size;
    return this.#rows.readAll ? this.#picked.size : this.#listPresent().length;
  }

  /** The rows that are selected, as long as that isn't everything but some. */
  get picked(): readonly Row[] | undefined {
    return this.#isAllBut ? undefined : [...this.#picked.values()].map(({ row }) => row);
  }

  /** Also rows that have not come are selected with all. */
  has(id: RowId | undefined): boolean {
    return id === undefined ? this.#isAllBut : this.#picked.has(id) !== this.#isAllBut;
  }

  /** Whether what is done with this row is meant for all that is selected. */
  covers(id: RowId | undefined): boolean {
    return this.count > 1 && this.has(id);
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
    const picked = new Map(this.count === 0 ? this.#pickOpen() : this.#picked);
    if (!picked.delete(row._id)) picked.set(row._id, { row, index });
    this.#anchor = row._id;
    this.#change(picked, this.#isAllBut);
  }

  selectAll(): void {
    const { count, readAll } = this.#rows;
    if (readAll) this.#change(new Map(), true);
    else this.#change(this.#pickLoaded(0, count - 1), false);
  }

  readonly clear = (): void => {
    this.#anchor = undefined;
    if (this.#picked.size > 0 || this.#isAllBut) this.#change(new Map(), false);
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
    if (!this.#isAllBut) return async (most) => inOrder([...picked.values()]).slice(0, most);
    return async (most = rows.count) => {
      const last = Math.min(rows.count, most + picked.size) - 1;
      return (await rows.readAll!(0, last)).filter(({ _id }) => !picked.has(_id)).slice(0, most);
    };
  }

  #indexOf(id: RowId | undefined): number | undefined {
    return id === undefined ? undefined : this.#rows.indexOf(id);
  }

  #selectTo(index: number, start: number, isAdding: boolean): void {
    this.#anchor = this.#rows.at(start)?._id;
    const end = Math.max(start - MOST_READ + 1, Math.min(index, start + MOST_READ - 1));
    const first = Math.min(start, end);
    const last = Math.max(start, end);
    const before = this.changes.value;
    const take = (range: ReadonlyMap<RowId, Picked<Row>>) => {
      const isExcepting = isAdding && this.#isAllBut;
      const others = isAdding ? [...this.#picked].filter(([id]) => !isExcepting || !range.has(id)) : [];
      this.#change(new Map([...others, ...(isExcepting ? [] : range)]), isExcepting);
    };
    const loaded = this.#pickLoaded(first, last);
    take(loaded);
    if (loaded.size > last - first || !this.#rows.readAll) return;
    void this.#rows.readAll(first, last).then((rows) => {
      // Something else may have been selected meanwhile.
      if (this.changes.value !== before + 1) return;
      take(new Map(rows.map((row, offset) => [row._id, { row, index: first + offset }])));
    });
  }

  #pickLoaded(first: number, last: number): ReadonlyMap<RowId, Picked<Row>> {
    const picked = new Map<RowId, Picked<Row>>();
    for (let index = first; index <= last; index += 1) {
      const row = this.#rows.at(index);
      if (row) picked.set(row._id, { row, index });
    }
    return picked;
  }

  #pickOpen(): ReadonlyMap<RowId, Picked<Row>> {
    const index = this.#indexOf(this.#rows.openId);
    return index === undefined ? new Map() : this.#pickLoaded(index, index);
  }

  /** Of a list that is here as a whole, without those that have gone from it. */
  #listPresent(): readonly Picked<Row>[] {
    return [...this.#picked.keys()].flatMap((id) => {
      const index = this.#rows.indexOf(id);
      const row = index === undefined ? undefined : this.#rows.at(index);
      return row ? [{ row, index: index! }] : [];
    });
  }

  #change(picked: ReadonlyMap<RowId, Picked<Row>>, isAllBut: boolean): void {
    this.#picked = picked;
    this.#isAllBut = isAllBut;
    this.changes.set((count) => count + 1);
  }
}

const inOrder = <Row>(picked: readonly Picked<Row>[]): readonly Row[] =>
  picked.toSorted((one, other) => one.index - other.index).map(({ row }) => row);
