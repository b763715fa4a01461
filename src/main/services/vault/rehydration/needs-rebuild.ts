/*
 * Checks on the database path come first, and only when none of them settles the matter does a
 * thread plan the rebuild.
 */
import { existsSync } from "node:fs";
import { examineInThread } from "../../../database/vault/examine-in-thread.ts";
import { isKnownToBeDamaged } from "../../../database/vault/known-damage.ts";
import { isClosed } from "../../../database/vault/upgrade/closed-vaults.ts";
import type { VaultPlaces } from "./plan-rebuild.ts";
import { RebuildThread } from "./rebuild-thread.ts";

/** Whether a source is missing in the vault, or its database can't be used. */
export async function needsRebuild(places: VaultPlaces): Promise<boolean> {
  const { databasePath } = places;
  if (!existsSync(databasePath) || isKnownToBeDamaged(databasePath) || isClosed(databasePath)) return true;
  const thread = new RebuildThread();
  try {
    const { missing } = await thread.run("planRebuild", places);
    // One missing source is enough, and the database then isn't examined.
    return missing.length > 0 || (await examineInThread(databasePath)) !== "sound";
  } finally {
    // Reached also when planning or examining throws, so the thread doesn't outlive this call.
    await thread.end();
  }
}
