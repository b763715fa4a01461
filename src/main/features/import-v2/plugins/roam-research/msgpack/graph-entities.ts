import type { RoamEntities, RoamEntity } from "../entities/roam-entity.ts";
import type { Datom, Datoms, NeededAttributes } from "./datoms.ts";

export type UnfinishedEntity = Record<string, unknown> & { readonly _meta: { lastTransaction: number } };

const CACHED_ENTITIES = 2000;
const RUNS_AHEAD = 100;

/**
 * The entities of a graph. They are put together from their datoms when they are needed: all of them at once would fill
 * the memory.
 */
export class GraphEntities implements RoamEntities {
  readonly #eavt: Datoms;
  readonly #fold: (entity: UnfinishedEntity, datom: Datom) => void;
  /** By the numbers of the entities; only where these don't ascend. */
  readonly #firstRuns: ReadonlyMap<number, number> | undefined;
  /** Of entities whose datoms are scattered. */
  readonly #laterRuns = new Map<number, number[]>();
  // Replaced when they are full: what an emptied map had held stays in the memory for long.
  #cache = new Map<number, RoamEntity>();
  #ahead = new Map<number, RoamEntity>();
  /** What was read ahead before: parents stand there. */
  #behind = new Map<number, RoamEntity>();
  /** The first run that was not read ahead. */
  #aheadEnd = 0;
  /** The last one that had to be read. */
  #lastRun = -1;

  constructor(eavt: Datoms, fold: (entity: UnfinishedEntity, datom: Datom) => void) {
    this.#eavt = eavt;
    this.#fold = fold;
    // Backups list the entities in the order of their numbers, but nothing says so.
    if (!isAscending(eavt.runIds)) this.#firstRuns = this.#indexRuns();
  }

  #indexRuns(): ReadonlyMap<number, number> {
    const firstRuns = new Map<number, number>();
    for (const [run, id] of this.#eavt.runIds.entries()) {
      const laterRuns = this.#laterRuns.get(id);
      if (!firstRuns.has(id)) firstRuns.set(id, run);
      else if (laterRuns) laterRuns.push(run);
      else this.#laterRuns.set(id, [run]);
    }
    return firstRuns;
  }

  #findFirstRun(id: number): number | undefined {
    return this.#firstRuns ? this.#firstRuns.get(id) : findInAscending(this.#eavt.runIds, id);
  }

  get(id: number): RoamEntity | undefined {
    const known = this.#ahead.get(id) ?? this.#behind.get(id) ?? this.#cache.get(id);
    if (known) return known;
    const run = this.#findFirstRun(id);
    if (run === undefined) return undefined;
    if (this.#laterRuns.has(id)) return this.#assemble(id);
    const isNext = run >= this.#aheadEnd && run < this.#aheadEnd + RUNS_AHEAD;
    if (isNext || run === this.#lastRun + 1) this.#readAhead(run);
    this.#lastRun = run;
    return this.#ahead.get(id) ?? this.#assemble(id);
  }

  *[Symbol.iterator](): MapIterator<[number, RoamEntity]> {
    for (const id of this.#sortedIds()) yield [id, this.get(id)!];
  }

  /** All entities, but with no more than these attributes. */
  *outlines(attributes: NeededAttributes): Generator<[number, RoamEntity]> {
    for (const id of this.#sortedIds()) {
      const entity = startEntity();
      const addDatom = (datom: Datom) => this.#fold(entity, datom);
      for (const run of this.#runsOf(id)) this.#eavt.readSome(run, attributes, addDatom);
      yield [id, entity];
    }
  }

  #sortedIds(): Iterable<number> {
    return this.#firstRuns ? Float64Array.from(this.#firstRuns.keys()).sort() : this.#eavt.runIds;
  }

  #runsOf(id: number): readonly number[] {
    return [this.#findFirstRun(id)!, ...(this.#laterRuns.get(id) ?? [])];
  }

  /** Most are needed in their order, and many are read faster than one by one. */
  #readAhead(run: number): void {
    this.#behind = this.#ahead;
    this.#ahead = new Map();
    this.#aheadEnd = Math.min(run + RUNS_AHEAD, this.#eavt.runIds.length);
    let current: number | undefined;
    let entity = startEntity();
    this.#eavt.read(run, this.#aheadEnd, (datom) => {
      const [id] = datom;
      if (id !== current) {
        entity = startEntity();
        this.#ahead.set(id, entity);
        current = id;
      }
      this.#fold(entity, datom);
    });
    for (const id of this.#ahead.keys()) if (this.#laterRuns.has(id)) this.#ahead.delete(id);
  }

  #assemble(id: number): RoamEntity {
    const entity = startEntity();
    for (const run of this.#runsOf(id)) this.#eavt.read(run, run + 1, (datom) => this.#fold(entity, datom));
    if (this.#cache.size === CACHED_ENTITIES) this.#cache = new Map();
    this.#cache.set(id, entity);
    return entity;
  }
}

const isAscending = (numbers: readonly number[]): boolean =>
  numbers.every((number, place) => place === 0 || number > numbers[place - 1]!);

/** The place of a number. */
function findInAscending(numbers: readonly number[], wanted: number): number | undefined {
  let start = 0;
  let end = numbers.length;
  while (start < end) {
    const middle = (start + end) >>> 1;
    if (numbers[middle]! < wanted) start = middle + 1;
    else end = middle;
  }
  return numbers[start] === wanted ? start : undefined;
}

const startEntity = (): UnfinishedEntity => ({ _meta: { lastTransaction: 0 } });
