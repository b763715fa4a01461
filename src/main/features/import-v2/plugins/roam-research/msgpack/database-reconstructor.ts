import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { findEntity, listOf, type RoamDatabase, type RoamEntities, textOf } from "../entities/roam-entity.ts";
import { openDebugLog } from "./debug-log.ts";
import type { RoamDocument } from "./decode-msgpack.ts";
import { traitsOf } from "./entity-traits.ts";
import { GraphEntities, type UnfinishedEntity } from "./graph-entities.ts";
import { logGraphStatistics } from "./log-graph-statistics.ts";
import { type EntityOutline, SURVEYED_VALUES } from "./survey-graph.ts";

export interface ReconstructedGraph extends RoamDatabase {
  /** What a survey needs of the entities. */
  readonly outlines: Iterable<EntityOutline>;
  readonly metadata: {
    readonly schemaVersion: unknown;
    readonly exportVersion: unknown;
    readonly count: unknown;
    readonly maxEntityId: unknown;
    readonly maxTransactionId: unknown;
  };
}

const ALWAYS_MULTI_VALUED = [":block/parents", ":block/refs", ":block/children"];

const debug = openDebugLog("DEBUG_ROAM_RECONSTRUCT", "[Roam Reconstruct]:");

/** Puts the entities of a graph together again from their datoms. */
export class DatabaseReconstructor {
  readonly #attributeNames: string[] = [];
  readonly #multiValued = new Set<string>();
  #entities: RoamEntities = new Map();

  reconstruct(document: RoamDocument): ReconstructedGraph {
    const { attrs, schema, count, "max-eid": maxEntityId, "max-tx": maxTransactionId, eavt } = document.db;
    this.initializeAttrMap(attrs, schema);
    const metadata = {
      schemaVersion: document["schema-version"],
      exportVersion: document["export-version"],
      count,
      maxEntityId,
      maxTransactionId,
    };
    debug?.("Metadata", metadata, "multi-valued", [...this.#multiValued]);
    const entities = new GraphEntities(eavt, this.#fold.bind(this));
    this.#entities = entities;
    if (debug) logGraphStatistics(entities, this.getParentChildRelationships(), debug);
    const surveyed = this.#attributeNames.map((name) => ({
      traits: traitsOf(name),
      needsValue: SURVEYED_VALUES.includes(name),
    }));
    return { metadata, entities, outlines: entities.outlines(surveyed) };
  }

  #fold(
    entity: UnfinishedEntity,
    entityId: number,
    attributeId: number,
    raw: unknown,
    transaction: number,
  ): void {
    const name = this.getAttributeName(attributeId);
    entity._meta.lastTransaction = Math.max(entity._meta.lastTransaction, transaction);
    try {
      const value = this.processValue(raw, name);
      if (!this.isMultiValued(name)) {
        entity[name] = value;
        return;
      }
      entity[name] ??= [];
      if (value !== null) (entity[name] as unknown[]).push(value);
      else if (name === ":block/parents") debug?.(`Null parent value for entity ${entityId}`);
    } catch (error) {
      debug?.(`Failed to process attribute ${name} for entity ${entityId}:`, error);
    }
  }

  initializeAttrMap(attrs: unknown, schema: unknown): void {
    for (const [id, name] of (Array.isArray(attrs) ? attrs : []).entries()) {
      this.#attributeNames[id] = String(name);
      if (ALWAYS_MULTI_VALUED.includes(name)) this.#multiValued.add(name);
    }
    try {
      for (const [name, rules] of Object.entries<PlainRecord>(JSON.parse(String(schema)))) {
        if (rules?.cardinality === "db.cardinality/many") this.#multiValued.add(name);
      }
    } catch {
      this.ensureRequiredAttributes();
      debug?.("Schema parsing failed, using defaults");
    }
  }

  ensureRequiredAttributes(): void {
    for (const name of ALWAYS_MULTI_VALUED) this.#multiValued.add(name);
  }

  getAttributeName(id: number): string {
    const name = this.#attributeNames[id];
    if (name === undefined) throw new Error(`Unknown attribute ID: ${id}`);
    return name;
  }

  /** Null for nothing, which in these backups can also be written as 0, false or an empty text. */
  processValue(value: unknown, name: string): unknown {
    if (!value) return null;
    if (!isRecord(value) || !("value" in value && "type" in value)) return value;
    const { value: inner, type } = value;
    if (type === "inst" && typeof inner === "string") return readInstant(inner);
    return typeof inner === "number" && this.isReference(name) ? String(inner) : inner;
  }

  isReference(name: string): boolean {
    return /^:(?:block|node)\/|\/(?:refs|user)$/.test(name);
  }

  isMultiValued(name: string): boolean {
    return this.#multiValued.has(name);
  }

  /** The uids of the parents of each block of the last graph. */
  getParentChildRelationships(): ReadonlyMap<string, readonly string[]> {
    return this.buildParentChildRelationships(this.#entities);
  }

  buildParentChildRelationships(entities: RoamDatabase["entities"]): Map<string, string[]> {
    const parents = new Map<string, string[]>();
    const uidOf = (id: unknown) => textOf(findEntity({ entities }, id), ":block/uid");
    for (const [, entity] of entities) {
      const uid = textOf(entity, ":block/uid");
      const known = listOf(entity[":block/parents"]).flatMap((id) => uidOf(id) ?? []);
      if (uid && known.length > 0) parents.set(uid, known);
    }
    for (const [, entity] of entities) {
      const uid = textOf(entity, ":block/uid");
      for (const id of uid ? listOf(entity[":block/children"]) : []) {
        const child = uidOf(id);
        if (!child || parents.get(child)?.includes(uid!)) continue;
        parents.set(child, [...(parents.get(uid!) ?? []), uid!]);
      }
    }
    return parents;
  }
}

function readInstant(text: string): Date {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) throw new Error("The time can't be read");
  return time;
}
