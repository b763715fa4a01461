/*
 * Turns stored block rows into the hits that grouping works on, so that later steps need neither
 * parse JSON nor handle absent columns. Rows are mapped one to one and in order, while the score
 * of each comes from a separate map. The two exported parsers answer unreadable input with empty
 * values instead of throwing, so one bad row can't end a search.
 */
import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";

export type ClusterRow = Pick<
  BlockRow,
  | "_id"
  | "source_uid"
  | "datastore"
  | "container"
  | "root_id"
  | "id_path"
  | "is_boundary"
  | "structure_type"
  | "metadata"
  | "content"
>;

/**
 * A stored value that is not in this list becomes "sequence" in toClusterHits.
 */
const STRUCTURE_TYPES = ["sequence", "set", "tree", "tuple", "graph"] as const;

export interface EntityDescriptor {
  readonly type: string;
  readonly subtype: string;
  readonly variant?: string;
}

/** A found block, or one above it. */
export interface ClusterHit {
  readonly source_uid: string;
  readonly _id: number;
  readonly datastore: number;
  readonly container: number | null;
  readonly root_id: number | null;
  /** From the root down, with the block itself or without it. */
  readonly id_path: readonly string[];
  readonly is_boundary: boolean;
  readonly structure_type: (typeof STRUCTURE_TYPES)[number];
  readonly entity: EntityDescriptor | null;
  readonly shape: readonly string[];
  readonly content: string | null;
  /** 0 for a block that was not found. */
  readonly retrievalScore: number;
}

/**
 * Scores are looked up by _id, not by source uid. Callers leave them out for ancestors, which thus
 * get 0 and never outrank a hit with a positive score.
 */
export function toClusterHits(
  rows: readonly ClusterRow[],
  scores: ReadonlyMap<number, number> = new Map(),
): ClusterHit[] {
  return rows.map((row) => ({
    source_uid: row.source_uid,
    _id: row._id,
    datastore: row.datastore,
    container: row.container ?? null,
    root_id: row.root_id ?? null,
    id_path: parseIdPath(row.id_path),
    is_boundary: Boolean(row.is_boundary),
    structure_type: STRUCTURE_TYPES.find((type) => type === row.structure_type) ?? "sequence",
    ...parseEntityAndShape(row.metadata),
    content: row.content ?? null,
    retrievalScore: scores.get(row._id) ?? 0,
  }));
}

/**
 * Entity and shape are judged apart, so a bad one doesn't cost the other. Metadata of
 * {"entity":{"type":7},"shape":["document"]} gives a null entity and the shape ["document"].
 */
export function parseEntityAndShape(metadata: string | null): Pick<ClusterHit, "entity" | "shape"> {
  const { entity, shape } = parseRecord(metadata) ?? {};
  return {
    entity: describeEntity(entity),
    shape: Array.isArray(shape) ? shape.filter((name) => typeof name === "string") : [],
  };
}

/**
 * Entries that are no strings are dropped and the order is kept: '["a",1,"b"]' gives a and b,
 * while '{}' gives an empty path, as if the block were a root.
 */
export function parseIdPath(json: string): string[] {
  try {
    const path: unknown = JSON.parse(json);
    return Array.isArray(path) ? path.filter((uid) => typeof uid === "string") : [];
  } catch {
    return [];
  }
}

/**
 * Only the type is required. A missing subtype becomes an empty string, whereas a missing variant
 * leaves its key out.
 */
function describeEntity(entity: unknown): EntityDescriptor | null {
  if (!isRecord(entity) || typeof entity.type !== "string") return null;
  const { type, subtype, variant } = entity;
  return {
    type,
    subtype: typeof subtype === "string" ? subtype : "",
    ...(typeof variant === "string" && { variant }),
  };
}
