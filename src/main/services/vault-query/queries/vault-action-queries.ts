import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchVaultTexts } from "../../search/full-text/search-vault-texts.ts";
import { type BlockWithDatastore, fetchBlocksById } from "../fetch-blocks-by-id.ts";
import { findHiddenDatastores, type ReadingScope } from "../visible-datastores.ts";

export interface VisibleBlocksRequest {
  readonly blockIds: readonly number[];
  readonly reader: ReadingScope;
}

/** What actions ask of a vault. Each runs in a thread. */
export const VAULT_ACTION_QUERIES = {
  vaultTexts: searchVaultTexts,
  visibleBlocks,
};

/** The blocks that the reader may see, in the order of their ids. */
function visibleBlocks(
  db: QueryConnection,
  { blockIds, reader }: VisibleBlocksRequest,
): BlockWithDatastore[] {
  const hidden = findHiddenDatastores(db.raw, reader);
  return fetchBlocksById(db.raw, blockIds).filter(({ datastore }) => !hidden.has(datastore._id));
}
