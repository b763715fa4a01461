/*
 * Goes through the listed vaults one after another, rebuilds the manifest where the check finds
 * none, and counts the outcomes. Listing, checking and rebuilding are handed in, so nothing here
 * touches the disk itself. An error in checking or rebuilding is logged and counted for that
 * vault, but one in listing rejects the whole pass.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

interface VaultPlace {
  readonly id: string;
  readonly dataPath: string;
}

interface ManifestBackfill {
  readonly listVaults: () => Promise<readonly VaultPlace[]>;
  readonly manifestExists: (vault: VaultPlace) => Promise<boolean>;
  readonly rebuildManifest: (vault: VaultPlace) => Promise<void>;
  readonly logger: NamedLogger;
}

export interface ManifestBackfillSummary {
  readonly scanned: number;
  readonly backfilled: number;
  readonly skipped: number;
  readonly failed: number;
}

/** Gives each vault a manifest that has none. One that fails does not stop the others. */
export async function backfillMissingVaultManifests({
  listVaults,
  manifestExists,
  rebuildManifest,
  logger,
}: ManifestBackfill): Promise<ManifestBackfillSummary> {
  const vaults = await listVaults();
  const counts = { backfilled: 0, skipped: 0, failed: 0 };
  for (const vault of vaults) {
    const vaultId = vault.id;
    try {
      if (await manifestExists(vault)) {
        counts.skipped += 1;
        continue;
      }
      await rebuildManifest(vault);
      // Counted only once the rebuild has succeeded; a rejection goes to the failures instead.
      counts.backfilled += 1;
      logger.info("Backfilled missing vault-metadata.json", { event: "vault-manifest-backfilled", vaultId });
    } catch (error) {
      counts.failed += 1;
      logger.error("Failed to backfill vault-metadata.json", {
        event: "vault-manifest-backfill-failed",
        vaultId,
        error: messageOf(error),
      });
    }
  }
  // The three counts add up to the number scanned: of four vaults, one with a manifest and one
  // that fails give 2 backfilled, 1 skipped and 1 failed.
  const summary = { scanned: vaults.length, ...counts };
  logger.info("Vault manifest backfill pass complete", {
    event: "vault-manifest-backfill-complete",
    ...summary,
  });
  return summary;
}
