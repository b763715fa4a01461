import type { ResearchHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { fetchVisibleBlocks, type VisibleBlocksRequest } from "../../reading-scope/fetch-visible-blocks.ts";
import { withContinuedTexts } from "../reading/continue-texts.ts";
import { placeTexts } from "../reading/place-texts.ts";
import { EXCERPT_LENGTH } from "../shorten-content.ts";
import { toResearchHit } from "../to-research-hit.ts";

export interface ToldBlocksRequest extends VisibleBlocksRequest {
  readonly excerptLength?: number | undefined;
}

/** What an answer tells of a block, and where the block comes from. */
export interface ToldBlock {
  readonly hit: ResearchHit;
  readonly datasourceName: string;
  readonly sourceDomain: string | null;
  readonly sourceUri: string | null;
}

/** Leaves the texts themselves in the vault's thread: each can have many megabytes. */
export function findToldBlocks(
  db: QueryConnection,
  { excerptLength = EXCERPT_LENGTH, ...request }: ToldBlocksRequest,
): ToldBlock[] {
  const blocks = fetchVisibleBlocks(db, request);
  const places = placeTexts(
    db,
    blocks.map(({ block }) => block._id),
    request.reader,
  );
  const texts = withContinuedTexts(
    db,
    blocks.map(({ block }) => block),
    { reader: request.reader, mostChars: excerptLength },
  );
  return blocks.map((found, index) => ({
    hit: {
      ...places.get(found.block._id),
      ...toResearchHit({ ...found, block: texts[index]! }, excerptLength),
    },
    datasourceName: found.datasource.name,
    sourceDomain: found.datastore.source_domain,
    sourceUri: found.datastore.source_uri,
  }));
}
