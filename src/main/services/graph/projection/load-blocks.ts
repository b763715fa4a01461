/*
 * Reads blocks from the vault by uid and brings their metadata into a form that the projection can
 * rely on. Each block comes with the entity that its metadata describes, or with none when that
 * description is not usable.
 */
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ProjectedEntity } from "./projection-records.ts";

export interface LoadedBlock {
  readonly id: number;
  readonly sourceUid: string;
  readonly metadata: PlainRecord | undefined;
  readonly entity: ProjectedEntity | undefined;
}

/** Reads on as the caller goes on. Blocks that are not in the datastore are passed over. */
export function* loadBlocks(
  db: QueryConnection,
  datastoreGuid: string,
  sourceUids: readonly string[],
): Generator<LoadedBlock> {
  for (const sourceUid of sourceUids) {
    const rows = db.all<{ id: number; metadata: string | null }>(
      `SELECT _id AS id, metadata FROM block
        WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND source_uid = ?`,
      datastoreGuid,
      sourceUid,
    );
    // The query may find several rows for one uid, and each is handed on as a block of its own.
    for (const { id, metadata: text } of rows) {
      const metadata = parseRecord(text);
      yield { id, sourceUid, metadata, entity: extractEntity(metadata) };
    }
  }
}

/** What the metadata says that the block is about. */
export function extractEntity(metadata: PlainRecord | undefined): ProjectedEntity | undefined {
  const entity = metadata?.entity;
  // Without a type the entity cannot be used, so metadata such as { entity: null } gives a block
  // that states nothing.
  if (!isRecord(entity) || typeof entity.type !== "string" || entity.type === "") return undefined;
  const { type, subtype, properties } = entity;
  // The checked fields follow the spread and so replace the raw ones; other fields of the entity
  // are kept.
  return {
    ...entity,
    type,
    subtype: typeof subtype === "string" ? subtype : "unknown",
    properties: isRecord(properties) ? properties : {},
  };
}
