import { existsSync } from "node:fs";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DerivedStateClearPlan } from "./rewind-marker.ts";

const SPARE = `
  DELETE FROM rewind_sidecar.removed_source_uids AS removed
  WHERE EXISTS (SELECT 1 FROM main.block WHERE block.source_uid = removed.source_uid)`;

/**
 * Takes the blocks that the vault holds off the list of those whose vectors go: an import may have brought them back
 * before an interrupted rewind comes to its end.
 */
export function spareRevivedBlocks(
  vault: QueryConnection,
  { reaugmentTempDbPath }: DerivedStateClearPlan,
): void {
  if (!existsSync(reaugmentTempDbPath)) return;
  vault.run("ATTACH DATABASE ? AS rewind_sidecar", reaugmentTempDbPath);
  try {
    vault.run(SPARE);
  } finally {
    vault.run("DETACH DATABASE rewind_sidecar");
  }
}
