import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";

const MAX_BLOCKS = 1000;

/**
 * Any of the blocks that match a query in SQLite's full-text syntax and that the AI may know of. What is written in
 * projects is never found: it is for the project's own agent alone.
 */
export async function findSavedSearchBlocks(vault: QueryConnection, query: string): Promise<string[]> {
  const blocks = await readInThread<{ uid: string }>(
    vault,
    `SELECT block.source_uid AS uid FROM fts_block JOIN block ON block._id = fts_block.rowid
     WHERE fts_block MATCH ?
       AND block.datastore IN (${DATASTORES_OPEN_TO_AI} AND datastore.source_domain IS NOT 'project')
     LIMIT ${MAX_BLOCKS}`,
    query,
  );
  return blocks.map(({ uid }) => uid);
}
