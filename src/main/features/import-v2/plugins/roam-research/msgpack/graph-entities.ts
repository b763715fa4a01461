import { findInAscending } from "../entities/id-places.ts";
import type { RoamEntities, RoamEntity } from "../entities/roam-entity.ts";
import type { Datoms, DatomVisit } from "./datoms.ts";
import type { EntityOutline } from "./survey-graph.ts";

export type UnfinishedEntity = Record<string, unknown> & { readonly _meta: { lastTransaction: number } };
type Fold = (entity: UnfinishedEntity, ...datom: Parameters<DatomVisit>) => void;

/** What an attribute tells of an entity by its name, and whether its value tells more. */
export interface SurveyedAttribute {
  readonly traits: number;
  readonly needsValue: boolean;
}

const CACHED_ENTITIES = 2000;
const RUNS_AHEAD = 100;

/**
 * The entities of a graph. They are put together from their datoms when they are needed: all of them at once would fill
 * the memory.
 */
export class GraphEntities implements RoamEntities {
  readonly #eavt: Datoms;
  readonly #fold: Fold;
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

  constructor(eavt: Datoms, fold: Fold) {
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
    for (const [id] of this.#runsById()) yield [id, this.get(id)!];
  }

  /** All entities, as far as a survey needs them; attributes by their numbers. */
  *outlines(attributes: readonly SurveyedAttribute[]): Generator<EntityOutline> {
    for (const [id, runs] of this.#runsById()) {
      const entity = startEntity();
      let traits = 0;
      const addAttribute = (attributeId: number, valueAt: number) => {
        const attribute = attributes[attributeId];
        traits |= attribute?.traits ?? 0;
        if (attribute?.needsValue === false) return;
        this.#fold(entity, id, attributeId, this.#eavt.decode(valueAt), 0);
      };
      for (const run of runs) this.#eavt.visitValues(run, addAttribute);
      yield { id, traits, entity };
    }
  }

  /** Each entity with where its datoms stand, in the order of the numbers. */
  *#runsById(): Generator<readonly [id: number, runs: readonly number[]]> {
    if (!this.#firstRuns) {
      for (const [run, id] of this.#eavt.runIds.entries()) yield [id, [run]];
      return;
    }
    for (const id of Float64Array.from(this.#firstRuns.keys()).sort()) yield [id, this.#runsOf(id)];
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
    this.#eavt.read(run, this.#aheadEnd, (id, attributeId, value, transaction) => {
      if (id !== current) {
        entity = startEntity();
        this.#ahead.set(id, entity);
        current = id;
      }
      this.#fold(entity, id, attributeId, value, transaction);
    });
    for (const id of this.#ahead.keys()) if (this.#laterRuns.has(id)) this.#ahead.delete(id);
  }

  #assemble(id: number): RoamEntity {
    const entity = startEntity();
    const addDatom: DatomVisit = (...datom) => this.#fold(entity, ...datom);
    for (const run of this.#runsOf(id)) this.#eavt.read(run, run + 1, addDatom);
    if (this.#cache.size === CACHED_ENTITIES) this.#cache = new Map();
    this.#cache.set(id, entity);
    return entity;
  }
}

const isAscending = (numbers: readonly number[]): boolean =>
  numbers.every((number, place) => place === 0 || number > numbers[place - 1]!);

const startEntity = (): UnfinishedEntity => ({ _meta: { lastTransaction: 0 } });
