import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface OtherSourceId {
  readonly entityId: string;
  readonly sourceId: string;
}

/** Under which other ids sources know the entity with this key. If there are any, it is another record. */
export function listOtherSourceIds(
  db: QueryConnection,
  entityKind: string,
  canonicalKey: string,
  sourceId: string,
): OtherSourceId[] {
  return db.all<OtherSourceId>(
    `SELECT entity.id AS entityId, alias_text AS sourceId
      FROM canonical_entity AS entity CROSS JOIN entity_alias ON entity_id = entity.id
      WHERE entity_kind = ? AND canonical_key = ? AND alias_kind = 'source_id' AND alias_text <> ?`,
    entityKind,
    canonicalKey,
    sourceId,
  );
}
