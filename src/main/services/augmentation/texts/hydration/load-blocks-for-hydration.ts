import { isRecord, parseRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { FOLLOWED_DOCUMENT, FOLLOWED_GUID } from "../derived-datasource.ts";

export interface SourceBlock {
  readonly id: number;
  readonly sourceUid: string;
  /** What a person reads of it. */
  readonly content: string;
  readonly datastoreId: number;
  /** Different datastores can have blocks of the same uid. */
  readonly datastoreGuid: string;
  /** The source that everything derived from it follows. Null for texts whose source is gone. */
  readonly followedGuid: string | null;
  /** The same for a document of a project. */
  readonly followedDocument?: string | null;
  /** The file that the block shows. */
  readonly resourceUri?: string;
}

interface BlockRow extends Omit<SourceBlock, "id" | "resourceUri"> {
  readonly _id: number;
  readonly metadata: string | null;
}

const RESOURCE = /res:\/\/[0-9a-f]{6,64}\.[0-9a-z]+/i;

const BLOCKS = `
  SELECT block._id, source_uid AS sourceUid, block.content, block.metadata,
    datastore._id AS datastoreId, datastore.guid AS datastoreGuid, ${FOLLOWED_GUID} AS followedGuid,
    ${FOLLOWED_DOCUMENT} AS followedDocument
  FROM block JOIN datastore ON datastore._id = block.datastore
    LEFT JOIN datasource ON datasource._id = datastore.datasource
  WHERE block._id IN (SELECT value FROM json_each(?))`;

export function loadBlocksForHydration(
  vault: QueryConnection,
  blockIds: readonly number[],
): Map<number, SourceBlock> {
  if (blockIds.length === 0) return new Map();
  const rows = vault.all<BlockRow>(BLOCKS, JSON.stringify(blockIds));
  const read = withReadableContent(vault.raw, rows);
  return new Map(rows.map((row, index) => [row._id, toSourceBlock(row, read[index]!.content)]));
}

function toSourceBlock(
  { _id: id, content: stored, metadata, ...block }: BlockRow,
  content: string,
): SourceBlock {
  const resourceUri = findBlockResourceUri(stored, metadata);
  return { ...block, id, content, ...(resourceUri && { resourceUri }) };
}

export function findBlockResourceUri(content: string, metadata: string | null): string | undefined {
  const named = RESOURCE.exec(content)?.[0];
  if (named) return named;
  const entity = parseRecord(metadata)?.entity;
  const properties = isRecord(entity) ? entity.properties : undefined;
  const uri = isRecord(properties) ? properties.resource_uri : undefined;
  return typeof uri === "string" ? uri : undefined;
}
