import type { RoamEntities, RoamEntity } from "../entities/roam-entity.ts";
import type { Datom, Datoms } from "./decode-msgpack.ts";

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
  /** Datoms of one entity stand in a run, which ends where the next one starts. */
  readonly #runStarts: number[] = [];
  readonly #firstRuns = new Map<number, number>();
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
    let current: number | undefined;
    eavt.read(0, eavt.byteLength, ([id], start) => {
      if (id !== current) this.#addRun(id, start);
      current = id;
    });
    this.#runStarts.push(eavt.byteLength);
  }

  #addRun(id: number, start: number): void {
    const run = this.#runStarts.push(start) - 1;
    const laterRuns = this.#laterRuns.get(id);
    if (!this.#firstRuns.has(id)) this.#firstRuns.set(id, run);
    else if (laterRuns) laterRuns.push(run);
    else this.#laterRuns.set(id, [run]);
  }

  get(id: number): RoamEntity | undefined {
    const run = this.#firstRuns.get(id);
    if (run === undefined) return undefined;
    const known = this.#ahead.get(id) ?? this.#behind.get(id) ?? this.#cache.get(id);
    if (known) return known;
    if (this.#laterRuns.has(id)) return this.#assemble(id, run);
    const isNext = run >= this.#aheadEnd && run < this.#aheadEnd + RUNS_AHEAD;
    if (isNext || run === this.#lastRun + 1) this.#readAhead(run);
    this.#lastRun = run;
    return this.#ahead.get(id) ?? this.#assemble(id, run);
  }

  *[Symbol.iterator](): MapIterator<[number, RoamEntity]> {
    for (const id of Float64Array.from(this.#firstRuns.keys()).sort()) yield [id, this.get(id)!];
  }

  /** Most are needed in their order, and many are read faster than one by one. */
  #readAhead(run: number): void {
    this.#behind = this.#ahead;
    this.#ahead = new Map();
    this.#aheadEnd = Math.min(run + RUNS_AHEAD, this.#runStarts.length - 1);
    let current: number | undefined;
    let entity = startEntity();
    this.#eavt.read(this.#runStarts[run]!, this.#runStarts[this.#aheadEnd]!, (datom) => {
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

  #assemble(id: number, firstRun: number): RoamEntity {
    const entity = startEntity();
    for (const run of [firstRun, ...(this.#laterRuns.get(id) ?? [])]) {
      const [start, end] = [this.#runStarts[run]!, this.#runStarts[run + 1]!];
      this.#eavt.read(start, end, (datom) => this.#fold(entity, datom));
    }
    if (this.#cache.size === CACHED_ENTITIES) this.#cache = new Map();
    this.#cache.set(id, entity);
    return entity;
  }
}

const startEntity = (): UnfinishedEntity => ({ _meta: { lastTransaction: 0 } });
