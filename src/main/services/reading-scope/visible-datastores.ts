import type Database from "better-sqlite3";
import { DATASTORES_OPEN_TO_AI } from "../../database/vault/schema/open-to-ai.ts";
import type { ReadingScope } from "./reading-scope.ts";

const HIDDEN_DATASTORES = `
  SELECT _id FROM datastore AS hidden
  WHERE status = 'deleting'
    OR (@datastoreIds IS NOT NULL AND _id NOT IN (SELECT value FROM json_each(@datastoreIds)))
    -- The documents of a project always belong to its scope.
    OR (@isForAi = 1 AND _id NOT IN (${DATASTORES_OPEN_TO_AI})
      AND NOT (@datastoreIds IS NOT NULL AND source_domain IS 'project'))`;

const BLOCKS_OF_DATASTORES = `
  SELECT _id FROM block INDEXED BY idx_block_datastore
  WHERE datastore IN (SELECT value FROM json_each(@datastoreIds))
    AND _id IN (SELECT value FROM json_each(@blockIds))`;

/**
 * The datastores that are not there for the caller: those that are being deleted, that the AI may not know of or that
 * are outside the caller's scope. Whatever is in them has to look exactly as if it didn't exist. Mostly there are none.
 */
export function findHiddenDatastores(
  vault: Database.Database,
  { datastoreIds, isForAi }: ReadingScope,
): Set<number> {
  const ids = vault
    .prepare<unknown[], number>(HIDDEN_DATASTORES)
    .pluck()
    .all({ datastoreIds: datastoreIds ? JSON.stringify(datastoreIds) : null, isForAi: Number(isForAi) });
  return new Set(ids);
}

/**
 * Those of the blocks that are in one of the datastores. It only looks into an index: a block takes the longer to read the
 * larger it is, which would tell a hidden one from a missing one.
 */
export function findBlocksWithin(
  vault: Database.Database,
  datastoreIds: ReadonlySet<number>,
  blockIds: readonly number[],
): Set<number> {
  if (datastoreIds.size === 0) return new Set();
  const values = { datastoreIds: JSON.stringify([...datastoreIds]), blockIds: JSON.stringify(blockIds) };
  return new Set(vault.prepare<unknown[], number>(BLOCKS_OF_DATASTORES).pluck().all(values));
}
