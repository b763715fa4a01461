/*
 * Finds what an earlier run has left unfinished in a vault, has it announced, and then clears away
 * what failed imports have left behind. A selection passes the gate of scanned vaults and failed
 * attempts, runs the scan with functions that read the vault and the event store, and then joins
 * one queue of clearances shared by all vaults. A failed scan opens the gate again for the next
 * selection until the cap is reached. Stopping aborts the queue and waits for the step in
 * progress.
 */
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { ConnectionManager } from "../../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { vaultDatabaseNames } from "../../../../database/vault-names.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { EVENT_STORE_DATABASE } from "../../../../services/datastore/maintenance/running-datastore-mutations.ts";
import type { ActiveImports } from "../active-imports.ts";
import { datastoreGuidOf } from "../datastore-guid-of.ts";
import type { PublishEvent } from "../import-announcer.ts";
import type { EndedImport } from "../interrupted-datastore.ts";
import { findFailedImports } from "./find-failed-imports.ts";
import {
  findRunningDatastoreOperations,
  type RunningOperationFilter,
  type RunningOperations,
} from "./find-running-datastore-operations.ts";
import { RECOVERY_RETRY_CAP } from "./recovery-metadata.ts";
import { type RecoveryScanResult, runRecoveryScan } from "./run-recovery-scan.ts";

export interface VaultRecoveryParts {
  readonly logger: NamedLogger;
  readonly imports: Pick<ActiveImports, "listAll">;
  readonly publish: PublishEvent;
  /**
   * A function, asked at each use, so no connection is held here between scans.
   */
  readonly getConnectionManager: () => Pick<ConnectionManager, "getConnection" | "getRawConnection">;
  readonly discardFailedImport: (
    vaultId: string,
    failed: EndedImport,
    signal: AbortSignal,
  ) => Promise<unknown>;
}

/** Looks once, in each vault that the user selects, for imports that an earlier run of the application has left. */
export class VaultRecovery {
  readonly #parts: VaultRecoveryParts;
  /** Those whose scan is running or has succeeded. */
  readonly #scannedVaults = new Set<string>();
  /** In a row. */
  readonly #failedScanCounts = new Map<string, number>();
  /**
   * One signal for all vaults; once aborted it stays so, and no further clearing begins.
   */
  readonly #stopping = new AbortController();
  #clearance: Promise<void> = Promise.resolve();

  constructor(parts: VaultRecoveryParts) {
    this.#parts = parts;
  }

  /** Never fails. */
  async handleVaultSelectedForRecovery(vaultId: string): Promise<void> {
    const failedScans = this.#failedScanCounts.get(vaultId) ?? 0;
    // This check and the entry below happen before the first await, so two selections in quick
    // succession start one scan and not two.
    if (this.#scannedVaults.has(vaultId) || failedScans >= RECOVERY_RETRY_CAP) return;
    this.#scannedVaults.add(vaultId);
    const { logger } = this.#parts;
    try {
      const result = await this.#scan(vaultId);
      this.#failedScanCounts.delete(vaultId);
      const metric = "recovery.scan.completed";
      logger.info(metric, { metric, vaultId, ...result });
      // It may have to wait for imports that have begun by now.
      this.#clearance = this.#clearance.then(() => this.#discardFailedImports(vaultId));
      // The returned promise settles only when the clearing is done too, including that of vaults
      // queued earlier.
      await this.#clearance;
    } catch (error) {
      // Without this the vault would count as scanned, and no later selection would look at it
      // again.
      this.#scannedVaults.delete(vaultId);
      const attempts = failedScans + 1;
      this.#failedScanCounts.set(vaultId, attempts);
      // Equality is enough to log this once: from here on every selection of the vault returns at
      // the top.
      if (attempts === RECOVERY_RETRY_CAP) {
        const metric = "recovery.scan.permanently_failed";
        logger.warn(metric, { metric, vaultId, attempts });
      }
      const metric = "recovery.scan.failed";
      logger.warn(metric, { metric, vaultId, error: messageOf(error) });
    }
  }

  /** What is left is cleared away at another start. */
  async stop(): Promise<void> {
    // The signal comes first. Waiting before aborting would mean sitting through everything that
    // is still queued.
    this.#stopping.abort();
    await this.#clearance;
  }

  /** The drive may have been so full when they failed that nothing could be cleared away. */
  async #discardFailedImports(vaultId: string): Promise<void> {
    const { logger, imports, discardFailedImport } = this.#parts;
    // Looked up anew when the turn of this vault comes, since the result used by the scan may be
    // outdated after a long wait.
    for (const failed of this.#findFailedImports(vaultId)) {
      // Somebody may have it done again meanwhile.
      const isWanted = imports.listAll().some((active) => datastoreGuidOf(active) === failed.datastoreGuid);
      // The list is read again for each datastore, because discarding the one before takes time in
      // which a new import can begin. After a stop the rest are passed over.
      if (isWanted || this.#stopping.signal.aborted) continue;
      try {
        await discardFailedImport(vaultId, failed, this.#stopping.signal);
      } catch (error) {
        // Caught for each datastore, so that one which cannot be cleared does not keep the others
        // from it.
        const details = { vaultId, ...failed, error: messageOf(error) };
        logger.warn("What a failed import has left stays until another start", details);
      }
    }
  }

  #findFailedImports(vaultId: string): readonly EndedImport[] {
    try {
      const eventStore = this.#parts.getConnectionManager().getRawConnection(EVENT_STORE_DATABASE);
      return findFailedImports(this.#openVault(vaultId), eventStore);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#parts.logger.warn("Failed imports are taken for interrupted ones", details);
      // An empty list errs on the side of keeping: nothing is discarded, and the scan treats
      // failed imports like interrupted ones.
      return [];
    }
  }

  #openVault(vaultId: string): QueryConnection {
    return this.#parts.getConnectionManager().getConnection(vaultDatabaseNames(vaultId).blocks);
  }

  async #scan(vaultId: string): Promise<RecoveryScanResult> {
    const { logger, imports, publish } = this.#parts;
    return runRecoveryScan({
      vaultId,
      // Opening is left to the scan, so an error from it counts as a failed scan and is tried
      // again at the next selection.
      openVault: () => this.#openVault(vaultId),
      publish,
      logger,
      listActiveImports: () => imports.listAll(),
      findFailedImports: () => this.#findFailedImports(vaultId),
      readRunningDatastoreOperations: (filter) => this.#findRunningOperations(filter),
    });
  }

  #findRunningOperations(filter: RunningOperationFilter): RunningOperations {
    try {
      const eventStore = this.#parts.getConnectionManager().getRawConnection(EVENT_STORE_DATABASE);
      return findRunningDatastoreOperations(eventStore, filter);
    } catch (error) {
      // The failure is handed over as a value, so the scan can still tell what the vault alone
      // shows. It must not count as complete, though, or the operations would never be looked at.
      return { available: false, conflicts: [], error: messageOf(error) };
    }
  }
}
