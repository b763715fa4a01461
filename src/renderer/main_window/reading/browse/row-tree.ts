import type { RowsBelow, SelectableRows } from "../../primitives/selection.ts";
import { PagedRows, type RowId, type RowSource } from "./paged-rows.ts";

const MOST_AT_ONCE = 500;

interface Branch<Row> {
  readonly parent: Branch<Row> | null;
  /** The row that holds this branch; none holds the top one. */
  readonly parentId: RowId | null;
  readonly depth: number;
  readonly rows: PagedRows<Row>;
  /** The opened rows of this branch by their place in it. */
  readonly open: Map<RowId, { offset: number; branch: Branch<Row> }>;
}

/** Rows of one branch that stand one below the other. */
interface Run<Row> {
  /** Of its first row, among all that can be seen. */
  readonly start: number;
  readonly length: number;
  readonly branch: Branch<Row>;
  readonly offset: number;
}

export interface PlacedRow<Row> {
  /** Missing until it has come. */
  readonly row: Row | undefined;
  readonly depth: number;
  readonly isOpen: boolean;
  /** From 0, among those with the same parent. */
  readonly offset: number;
  readonly siblings: number;
  readonly parentId: RowId | null;
}

/** A list whose rows can be opened in place, as the one list of rows that people see. */
export class RowTree<Row extends { readonly _id: RowId }> {
  /** Counts the changes. */
  version = 0;
  readonly #root: Branch<Row>;
  readonly #listeners = new Set<() => void>();
  #runs: readonly Run<Row>[] | undefined;

  constructor(source: RowSource<Row>) {
    this.#root = this.#createBranch(source, null, null);
  }

  /** Of all rows that can be seen, as far as it is known. */
  get count(): number {
    const last = this.#readRuns().at(-1);
    return last ? last.start + last.length : 0;
  }

  /** Of the rows that lie in no other. */
  get total(): number | undefined {
    return this.#root.rows.total;
  }

  /** For selecting rows. */
  get selectable(): SelectableRows<Row> {
    return {
      count: this.count,
      at: (index) => this.at(index)?.row,
      indexOf: (id) => this.indexOf(id),
      readAll: (first, last) => this.readAll(first, last),
      around: (index) => {
        const run = this.#runAt(index);
        return run ? pathOf(run.branch) : [];
      },
      below: this.#below,
    };
  }

  /** For lists in which some rows stand for those below them. */
  get #below(): RowsBelow<Row> | undefined {
    const { source, chosenCount } = this.#root.rows;
    if (chosenCount === undefined) return undefined;
    return {
      count: chosenCount,
      countOf: (row) => source.countChosen?.(row),
      read: (row) => readInPieces(row ? source.below?.(row) : source),
    };
  }

  get error(): unknown {
    return this.#branches().find(({ rows }) => rows.error !== undefined)?.rows.error;
  }

  /** The rows that lie in no other, as far as they are here. */
  loadedRoots(): Iterable<[offset: number, row: Row]> {
    return this.#root.rows.loaded();
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  at(index: number): PlacedRow<Row> | undefined {
    const run = this.#runAt(index);
    if (!run) return undefined;
    const { branch } = run;
    const offset = run.offset + index - run.start;
    const row = branch.rows.at(offset);
    return {
      row,
      offset,
      depth: branch.depth,
      parentId: branch.parentId,
      siblings: branch.rows.total ?? 0,
      isOpen: row !== undefined && branch.open.has(row._id),
    };
  }

  /** Whether one of these rows has come. */
  hasAny(first: number, last: number): boolean {
    for (let index = first; index <= last; index += 1) if (this.at(index)?.row) return true;
    return false;
  }

  /** Where a row stands that lies in no other, by its place among those. */
  indexOfRoot(offset: number): number {
    const isHere = ({ branch, ...run }: Run<Row>) =>
      branch === this.#root && offset >= run.offset && offset < run.offset + run.length;
    const run = this.#readRuns().find(isHere);
    return run ? run.start + offset - run.offset : offset;
  }

  /** The place among all that can be seen. */
  indexOf(id: RowId): number | undefined {
    for (const run of this.#readRuns()) {
      for (const [offset, row] of run.branch.rows.loaded()) {
        const isInRun = offset >= run.offset && offset < run.offset + run.length;
        if (row._id === id && isInRun) return run.start + offset - run.offset;
      }
    }
    return undefined;
  }

  /** Has the rows fetched that stand here. */
  async want(first: number, last: number): Promise<void> {
    if (this.total === undefined) return this.#root.rows.want(first, last);
    const wanted = new Map<Branch<Row>, [first: number, last: number]>();
    for (const { start, length, branch, offset } of this.#readRuns()) {
      if (start > last || start + length <= first) continue;
      const from = offset + Math.max(first - start, 0);
      const to = offset + Math.min(last - start, length - 1);
      const [earliest, latest] = wanted.get(branch) ?? [from, to];
      wanted.set(branch, [Math.min(earliest, from), Math.max(latest, to)]);
    }
    await Promise.all([...wanted].map(([{ rows }, [from, to]]) => rows.want(from, to)));
  }

  /** Answers once its first rows are here. */
  async open(id: RowId): Promise<void> {
    const index = this.indexOf(id);
    const run = index === undefined ? undefined : this.#runAt(index);
    if (index === undefined || !run || run.branch.open.has(id)) return;
    const offset = run.offset + index - run.start;
    const row = run.branch.rows.at(offset)!;
    const source = run.branch.rows.source.below?.(row);
    if (!source) return;
    const branch = this.#createBranch(source, run.branch, id);
    run.branch.open.set(id, { offset, branch });
    this.#change();
    await branch.rows.want(0, PagedRows.PAGE - 1);
  }

  close(id: RowId): void {
    for (const { open } of this.#branches()) open.delete(id);
    this.#change();
  }

  /** Opens what holds the last of these rows, from the top down, and answers where that one stands. */
  async reveal(path: readonly RowId[]): Promise<number | undefined> {
    let branch = this.#root;
    for (const [level, id] of path.entries()) {
      const offset = await branch.rows.find(id);
      if (offset === undefined) return undefined;
      await branch.rows.want(offset, offset);
      const isTarget = level === path.length - 1;
      if (isTarget || branch.rows.at(offset)?._id !== id) {
        return this.#readRuns()
          .filter((run) => run.branch === branch && offset >= run.offset && offset < run.offset + run.length)
          .map((run) => run.start + offset - run.offset)[0];
      }
      await this.open(id);
      const opened = branch.open.get(id);
      if (!opened) return undefined;
      branch = opened.branch;
    }
    return undefined;
  }

  /** From the top down to the row that stands here. */
  pathAt(index: number): readonly RowId[] | undefined {
    const row = this.at(index)?.row;
    return row && [...pathOf(this.#runAt(index)!.branch), row._id];
  }

  /** Opens what is open in an earlier reading of the same list. */
  async openAsIn(earlier: RowTree<Row>): Promise<void> {
    for (const branch of earlier.#branches()) {
      for (const id of branch.open.keys()) {
        if (this.#branches().some(({ open }) => open.has(id))) continue;
        await this.reveal([...pathOf(branch), id]);
        await this.open(id);
      }
    }
  }

  /** Reads all rows from one place to another, whether they are here or not. */
  async readAll(first: number, last: number): Promise<Row[]> {
    const all: Row[] = [];
    for (const { start, length, branch, offset } of this.#readRuns()) {
      const end = offset + Math.min(last + 1 - start, length);
      for (let next = offset + Math.max(first - start, 0); next < end; next += MOST_AT_ONCE) {
        const { rows } = await branch.rows.source.read(next, Math.min(MOST_AT_ONCE, end - next), "all");
        all.push(...rows);
      }
    }
    return all;
  }

  pause(isPaused: boolean): void {
    for (const { rows } of this.#branches()) rows.pause(isPaused);
  }

  retry(): void {
    for (const { rows } of this.#branches()) rows.retry();
    this.#change();
  }

  #createBranch(source: RowSource<Row>, parent: Branch<Row> | null, parentId: RowId | null): Branch<Row> {
    const rows = new PagedRows(source, () => this.#change());
    return { parent, parentId, depth: parent ? parent.depth + 1 : 0, rows, open: new Map() };
  }

  /** From the top down. */
  #branches(from: Branch<Row> = this.#root): Branch<Row>[] {
    return [from, ...[...from.open.values()].flatMap(({ branch }) => this.#branches(branch))];
  }

  #change(): void {
    this.#runs = undefined;
    this.version += 1;
    for (const listener of this.#listeners) listener();
  }

  #runAt(index: number): Run<Row> | undefined {
    return this.#readRuns().find(({ start, length }) => index >= start && index < start + length);
  }

  #readRuns(): readonly Run<Row>[] {
    this.#runs ??= this.#arrange(this.#root, []);
    return this.#runs;
  }

  #arrange(branch: Branch<Row>, runs: Run<Row>[]): Run<Row>[] {
    const add = (offset: number, end: number) => {
      const last = runs.at(-1);
      const start = last ? last.start + last.length : 0;
      if (end > offset) runs.push({ start, length: end - offset, branch, offset });
    };
    let next = 0;
    for (const opened of [...branch.open.values()].sort((one, other) => one.offset - other.offset)) {
      add(next, opened.offset + 1);
      this.#arrange(opened.branch, runs);
      next = opened.offset + 1;
    }
    add(next, branch.rows.total ?? 0);
    return runs;
  }
}

async function* readInPieces<Row>(source: RowSource<Row> | undefined): AsyncGenerator<Row> {
  for (let offset = 0; source; offset += MOST_AT_ONCE) {
    const { rows, total } = await source.read(offset, MOST_AT_ONCE, "all");
    yield* rows;
    if (offset + MOST_AT_ONCE >= total) return;
  }
}

function pathOf<Row>({ parent, parentId }: Branch<Row>): RowId[] {
  return parent && parentId !== null ? [...pathOf(parent), parentId] : [];
}
