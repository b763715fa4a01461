import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { ProjectedEntity } from "./projection-records.ts";

export interface LoadedBlock {
  readonly id: number;
  readonly sourceUid: string;
  readonly metadata: PlainRecord | undefined;
  readonly entity: ProjectedEntity | undefined;
}

const BLOCKS_AT_ONCE = 500;

/** Reads on as the caller goes on. Blocks that are not in the datastore are passed over. */
export function* loadBlocks(
  db: QueryConnection,
  datastoreGuid: string,
  sourceUids: readonly string[],
): Generator<LoadedBlock> {
  for (let start = 0; start < sourceUids.length; start += BLOCKS_AT_ONCE) {
    const rows = db.all<{ id: number; sourceUid: string; metadata: string | null }>(
      `SELECT _id AS id, source_uid AS sourceUid, metadata FROM block
        WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?)
          AND source_uid IN (SELECT value FROM json_each(?))`,
      ...[datastoreGuid, JSON.stringify(sourceUids.slice(start, start + BLOCKS_AT_ONCE))],
    );
    for (const { id, sourceUid, metadata: text } of rows) {
      const metadata = parseRecord(text);
      yield { id, sourceUid, metadata, entity: extractEntity(metadata) };
    }
  }
}

/** What the metadata says that the block is about. */
export function extractEntity(metadata: PlainRecord | undefined): ProjectedEntity | undefined {
  const entity = metadata?.entity;
  if (!isRecord(entity) || typeof entity.type !== "string" || entity.type === "") return undefined;
  const { type, subtype, properties } = entity;
  return {
    ...entity,
    type,
    subtype: typeof subtype === "string" ? subtype : "unknown",
    properties: isRecord(properties) ? properties : {},
  };
}
