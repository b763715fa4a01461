/*
 * Rebuilds, adds and detects the full-text index in a vault's block database. Both functions that
 * write ask for write access before anything else and outside any `try`, so a refusal rejects
 * instead of becoming a result. `addVaultFts` first asks `hasVaultFts`, then runs the same rebuild
 * and turns its failed result into a thrown error. The work itself happens in `indexAllBlocks`,
 * within a single transaction.
 */
import { messageOf } from "../../libs/message-of.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import { checkVaultAccess } from "./check-vault-access.ts";
import { nameEntriesOfBlocks } from "./migrations/steps/name-entries-of-blocks.ts";
import { BLOCK_FULL_TEXT_TRIGGERS, REBUILD_BLOCK_FULL_TEXT } from "./schema/block-full-text.ts";
import { createBlockFts } from "./schema/create-vault-schema.ts";

export interface VaultFtsResult {
  readonly success: boolean;
  readonly operation: "rebuild";
  readonly blocksProcessed: number;
  readonly durationMs: number;
  readonly error?: string;
}

/**
 * Sets the full-text index of the vault up anew and fills it with every block, for whoever repairs a vault that has lost
 * its own. To which entries the blocks belong is looked up anew as well, since searches need both.
 */
export async function rebuildVaultFts(api: DatabaseAPI, vaultId: string): Promise<VaultFtsResult> {
  // Taken before the access check, so `durationMs` includes the time which that check needs.
  const startedAt = performance.now();
  const resultOf = (success: boolean, blocksProcessed: number) => ({
    success,
    operation: "rebuild" as const,
    blocksProcessed,
    durationMs: performance.now() - startedAt,
  });
  await checkVaultAccess(api, vaultId, "write");
  try {
    return resultOf(true, indexAllBlocks(api, vaultId));
  } catch (error) {
    // A failed rebuild resolves with `success: false` and 0 blocks: callers have to look at the
    // result, not only catch.
    return { ...resultOf(false, 0), error: messageOf(error) };
  }
}

/** As `rebuildVaultFts`, for a vault that has no complete full-text index yet. */
export async function addVaultFts(api: DatabaseAPI, vaultId: string): Promise<VaultFtsResult> {
  await checkVaultAccess(api, vaultId, "write");
  // An index that lacks its table or one of its triggers counts as missing here and is rebuilt
  // rather than refused.
  if (await hasVaultFts(api, vaultId)) {
    throw new DatabaseAPIError(`Vault ${vaultId} already has FTS infrastructure`, "FTS_ALREADY_EXISTS");
  }
  const result = await rebuildVaultFts(api, vaultId);
  if (result.success) return result;
  throw new DatabaseAPIError(`Failed to add FTS to vault: ${result.error}`, "FTS_ADD_ERROR");
}

export async function hasVaultFts(api: DatabaseAPI, vaultId: string): Promise<boolean> {
  try {
    await checkVaultAccess(api, vaultId, "read");
    const connection = api.infra.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
    // The table alone isn't enough: a single missing trigger makes the answer false.
    return ["fts_block", ...BLOCK_FULL_TEXT_TRIGGERS].every((part) =>
      connection.get("SELECT 1 FROM sqlite_master WHERE name = ?", part),
    );
  } catch {
    // Refused access and a database that can't be opened also end here, so false can mean
    // "unknown" as well as "absent".
    return false;
  }
}

function indexAllBlocks({ context, infra }: DatabaseAPI, vaultId: string): number {
  const database = vaultDatabaseNames(vaultId).blocks;
  infra.quotaEnforcer.trackQuery(context, database, "write", 0);
  const connection = infra.connectionManager.getConnection(database);
  return connection.transaction(() => {
    nameEntriesOfBlocks(connection);
    // The table has to exist before the rebuild statement can fill it.
    createBlockFts(connection);
    connection.run(REBUILD_BLOCK_FULL_TEXT);
    // `count(*)` gives one row even for an empty table, then with 0, hence the `!`.
    return connection.get<{ count: number }>("SELECT count(*) AS count FROM block")!.count;
  });
}
