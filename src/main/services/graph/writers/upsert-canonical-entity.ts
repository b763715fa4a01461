import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { computeLabelHash } from "../identity/label-hash.ts";

export interface EntityWrite {
  /** Taken only when the entity is new. */
  readonly id: string;
  readonly entityKind: string;
  readonly canonicalLabel: string;
  readonly canonicalKey?: string | undefined;
  /** Of an entity without a key, instead of that of its label. */
  readonly labelHash?: string | undefined;
  readonly firstSeenAt: number;
  readonly lastSeenAt: number;
}

export interface Upserted {
  readonly id: string;
  readonly created: boolean;
}

// The same label wins in whatever order the blocks are read.
const upsertOn = (knownBy: string): string => `
  INSERT INTO canonical_entity
    (id, entity_kind, canonical_label, canonical_key, label_hash, status, first_seen_at, last_seen_at)
  VALUES (?, ?, ?, ?, ?, 'active', ?, ?)
  ON CONFLICT ${knownBy} DO UPDATE SET
    last_seen_at = excluded.last_seen_at,
    canonical_label = iif(
      length(excluded.canonical_label) > length(canonical_label)
        OR (length(excluded.canonical_label) = length(canonical_label)
          AND excluded.canonical_label < canonical_label),
      excluded.canonical_label, canonical_label)
  RETURNING id`;
const UPSERT_BY_KEY = upsertOn("(entity_kind, canonical_key) WHERE canonical_key IS NOT NULL");
const UPSERT_BY_LABEL = upsertOn(
  "(entity_kind, label_hash) WHERE canonical_key IS NULL AND label_hash IS NOT NULL",
);

/** Adds an entity, or notes that a known one was seen again. Without a key and a label, it is always new. */
export function upsertCanonicalEntity(db: QueryConnection, entity: EntityWrite): Upserted {
  const { id: proposedId, entityKind, canonicalLabel, canonicalKey = null } = entity;
  const labelHash = canonicalKey === null ? entity.labelHash || computeLabelHash(canonicalLabel) : "";
  const { id } = db.get<{ id: string }>(
    canonicalKey === null ? UPSERT_BY_LABEL : UPSERT_BY_KEY,
    proposedId,
    entityKind,
    canonicalLabel,
    canonicalKey,
    labelHash || null,
    entity.firstSeenAt,
    entity.lastSeenAt,
  )!;
  return { id, created: id === proposedId };
}
