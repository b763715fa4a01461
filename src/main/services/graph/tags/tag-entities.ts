import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { upsertCanonicalEntity } from "../writers/upsert-canonical-entity.ts";

const TAG = "Tag";
/** For LIKE. */
export const MANUAL_TAG_KEYS = '["manual-tag",%';

const keyOf = (tagId: number): string => JSON.stringify(["manual-tag", tagId]);

/** Nothing when the tag is not in use. */
export function upsertActiveManualTagEntity(
  db: QueryConnection,
  tagId: number,
  { id, timestamp }: { readonly id: string; readonly timestamp: number },
): string | undefined {
  const tag = db.get<{ name: string }>("SELECT name FROM tag WHERE _id = ? AND status = 'active'", tagId);
  if (!tag) return undefined;
  const entity = upsertCanonicalEntity(db, {
    id,
    entityKind: TAG,
    canonicalLabel: tag.name,
    canonicalKey: keyOf(tagId),
    firstSeenAt: timestamp,
    lastSeenAt: timestamp,
  });
  // The user may have given it a shorter name.
  db.run(
    "UPDATE canonical_entity SET canonical_label = ?, last_seen_at = ? WHERE id = ?",
    tag.name,
    timestamp,
    entity.id,
  );
  return entity.id;
}

export function findManualTagEntity(db: QueryConnection, tagId: number): string | undefined {
  return db.get<{ id: string }>(
    "SELECT id FROM canonical_entity WHERE entity_kind = ? AND canonical_key = ?",
    TAG,
    keyOf(tagId),
  )?.id;
}
