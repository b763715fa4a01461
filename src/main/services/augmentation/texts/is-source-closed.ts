import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import type { SourceBlock } from "./hydration/load-blocks-for-hydration.ts";

const IS_OPEN = `
  SELECT 1 FROM datastore WHERE guid = ? AND status <> 'deleting' AND _id IN (${DATASTORES_OPEN_TO_AI})`;

/**
 * Whether nothing may be kept any more that is derived from a block: while it was written, which takes minutes at times, the
 * source can have been closed to the AI or deleted, and the block have got another number.
 */
export const isSourceClosed = (
  vault: QueryConnection,
  { followedGuid, datastoreGuid }: Pick<SourceBlock, "followedGuid" | "datastoreGuid">,
): boolean => vault.get(IS_OPEN, followedGuid ?? datastoreGuid) === undefined;
