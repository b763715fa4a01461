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
  readonly #firstRuns = new Map<number, number>();
  /** Of entities whose datoms are scattered. */
  readonly #laterRuns = new Map<number, number[]>();
  #isSorted = true;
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
    let last = Number.NEGATIVE_INFINITY;
    for (const [run, id] of eavt.runIds.entries()) {
      if (id > last) {
        this.#firstRuns.set(id, run);
        last = id;
      } else this.#addEarlierId(id, run);
    }
  }

  /** Backups list the entities in the order of their numbers, but nothing says so. */
  #addEarlierId(id: number, run: number): void {
    this.#isSorted = false;
    const laterRuns = this.#laterRuns.get(id);
    if (!this.#firstRuns.has(id)) this.#firstRuns.set(id, run);
    else if (laterRuns) laterRuns.push(run);
    else this.#laterRuns.set(id, [run]);
  }

  get(id: number): RoamEntity | undefined {
    const known = this.#ahead.get(id) ?? this.#behind.get(id) ?? this.#cache.get(id);
    if (known) return known;
    const run = this.#firstRuns.get(id);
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
    return this.#isSorted ? this.#eavt.runIds : Float64Array.from(this.#firstRuns.keys()).sort();
  }

  #runsOf(id: number): readonly number[] {
    return [this.#firstRuns.get(id)!, ...(this.#laterRuns.get(id) ?? [])];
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

const startEntity = (): UnfinishedEntity => ({ _meta: { lastTransaction: 0 } });
