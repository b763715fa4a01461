import { buildResourceUri } from "../../../../shared/resource-uri.ts";
import type { ResearchHit } from "../../../../shared/vault-query/vault-query-envelope.ts";
import type { BlockWithDatastore } from "./fetch-blocks-by-id.ts";
import { excerptOf } from "./shorten-content.ts";

export function toResearchHit(
  { block, datastore, datasource }: BlockWithDatastore,
  excerptLength?: number,
): ResearchHit {
  return {
    id: block._id,
    sourceUid: block.source_uid,
    uri: toBlockUri(block._id),
    datastoreId: datastore._id,
    datastoreName: datastore.name,
    ...(datasource.name && { datasourceName: datasource.name }),
    ctime: toIsoText(block.ctime),
    mtime: toIsoText(block.mtime),
    excerpt: excerptOf(block.content, excerptLength),
  };
}

/** The address by which a block of the active vault is named everywhere. */
export function toBlockUri(blockId: number): string {
  return buildResourceUri("block", blockId);
}

/** Sources hold times that no calendar has. */
export function toIsoText(epochMs: number): string {
  const time = new Date(epochMs);
  return Number.isNaN(time.getTime()) ? "" : time.toISOString();
}
