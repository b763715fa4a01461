import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import type { SourceBlock } from "./hydration/load-blocks-for-hydration.ts";

const IS_OPEN = `
  SELECT 1 FROM datastore WHERE guid = @guid AND status <> 'deleting' AND _id IN (${DATASTORES_OPEN_TO_AI})
    AND (@document IS NULL OR EXISTS (SELECT 1 FROM block WHERE source_uid = @document))`;

/**
 * Whether nothing may be kept any more that is derived from a block: while it was written, which takes minutes at times, the
 * source can have been closed to the AI or deleted, be it only a document, and the block have got another number.
 */
export const isSourceClosed = (
  vault: QueryConnection,
  {
    followedGuid,
    datastoreGuid,
    followedDocument: document = null,
  }: Pick<SourceBlock, "followedGuid" | "datastoreGuid" | "followedDocument">,
): boolean => vault.get(IS_OPEN, { guid: followedGuid ?? datastoreGuid, document }) === undefined;
