/*
 * Finishes rewinds that were cut short, either for one datastore as it is opened or for a whole
 * vault in one scan. Both ways lead to the same step per datastore, which holds the vault's commit
 * gate while a thread reconciles the journals. Paused schedules are settled after that, and
 * derived data that is still owed is requested last. Work runs through one wrapper that logs a
 * failure as a warning, so a failure in one datastore's reconciling doesn't keep the next one from
 * its turn.
 */
import { join, sep } from "node:path";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { openUserVault, type UserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { DatastoreListRow } from "../datastore-records.ts";
import type { DatastoreService } from "../datastore-service.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { readAllRewindCommitMarkers } from "./rewind-journal.ts";
import type { RewindThreads } from "./rewind-threads.ts";
import type { SchedulePauses } from "./schedule-pauses.ts";

export interface RewindRecoveryServices extends DatastoreServices {
  readonly datastores: Pick<DatastoreService, "listDatastores">;
  readonly threads: RewindThreads;
  readonly pauses: SchedulePauses;
}

type Datastore = Pick<DatastoreListRow, "_id" | "guid">;

/** Ends or undoes rewinds that a crash has interrupted, and has derived what they still owe. Never fails. */
export class RewindRecovery {
  readonly #services: RewindRecoveryServices;
  /**
   * Vaults whose scan has begun, whether or not it succeeded.
   */
  readonly #recoveredVaults = new Set<string>();
  /**
   * Looked at between datastores, so work on the current one is still finished after `stop`.
   */
  #isStopped = false;

  constructor(services: RewindRecoveryServices) {
    this.#services = services;
  }

  /** The two steps of a datastore's opening. */
  readonly openSteps = {
    // An arrow function, so that it can be handed on without its object. The inner reconcile logs
    // its own failure and doesn't reject, so the pauses are settled even then.
    reconcileRewindJournalsOnDatastoreOpen: (datastoreDir: string, datastoreGuid: string) =>
      this.#attempt("Rewind reconcile on datastore open failed", { datastoreGuid }, async () => {
        // Without a rewind, nobody waits for an import that may be at work.
        if ((await readAllRewindCommitMarkers(datastoreDir)).length === 0) return;
        const vault = await this.#findVaultOf(datastoreDir);
        if (!vault) return;
        await this.reconcileRewindJournalsForDatastore(vault, datastoreGuid);
        await this.#services.pauses.settle(vault, datastoreGuid);
      }),
    reaugmentOwedRewindsOnDatastoreOpen: (datastoreDir: string, datastoreGuid: string) =>
      this.#attempt("Owed rewind re-augmentation on datastore open failed", { datastoreGuid }, async () => {
        // No vault is found when there is no active user or the folder lies in none of the user's
        // vaults; the step then ends quietly.
        const vault = await this.#findVaultOf(datastoreDir);
        const sql = "SELECT _id, guid FROM datastore WHERE guid = ?";
        // Augmentation needs the row's `_id` as well, while the opening step knows just the GUID.
        const datastore = vault?.connect().get<Datastore>(sql, datastoreGuid);
        if (vault && datastore) await this.#reaugment(vault, datastore);
      }),
  };

  /** Does so once in a run of the application. The datastores that it doesn't reach follow when they are opened. */
  async recoverVault(vaultId: string): Promise<void> {
    if (this.#recoveredVaults.has(vaultId)) return;
    // Noted before the first await, so that a second call made meanwhile returns at once instead
    // of scanning in parallel. That call doesn't wait for the first one, and a failed scan isn't
    // repeated.
    this.#recoveredVaults.add(vaultId);
    await this.#attempt("Rewind reconcile scan failed", { vaultId }, async () => {
      const vault = await openUserVault(vaultId, this.#services);
      // Holds one page of the datastores, which bounds the two scans below but not the settling of
      // pauses.
      const datastores = await this.#services.datastores.listDatastores(vaultId, {});
      await this.reconcileRewindJournalsForVault(vault, datastores);
      // Nobody opens a datastore only for the sake of its schedules: here, none may be left out.
      const all = vault.connect().all<Pick<Datastore, "guid">>("SELECT guid FROM datastore");
      for (const { guid } of all) await this.#services.pauses.settle(vault, guid);
      // Comes last, after the reconciling has ended or undone what was interrupted.
      await this.reaugmentOwedRewindsForVault(vault, datastores);
    });
  }

  stop(): void {
    this.#isStopped = true;
  }

  async reconcileRewindJournalsForVault(vault: UserVault, datastores: readonly Datastore[]): Promise<void> {
    for (const { guid } of datastores) {
      if (this.#isStopped) return;
      // Wrapped for each datastore, so that an unreadable folder costs that datastore its turn and
      // not the rest of the scan.
      await this.#attempt("Rewind reconcile scan failed", { datastoreGuid: guid }, async () => {
        const markers = await readAllRewindCommitMarkers(join(vault.path, "datastores", guid));
        // A rewind that was killed early has left nothing else.
        const isStaged = await pathExists(join(vault.path, ".import-staging", guid));
        // Either trace is enough. Datastores with neither are passed over without taking the gate,
        // which others may be waiting for.
        if (isStaged || markers.length > 0) await this.reconcileRewindJournalsForDatastore(vault, guid);
      });
    }
  }

  async reaugmentOwedRewindsForVault(vault: UserVault, datastores: readonly Datastore[]): Promise<void> {
    for (const datastore of datastores) {
      if (this.#isStopped) return;
      await this.#attempt(
        "reaugmentOwedRewinds failed for datastore (will retry next open)",
        { datastoreGuid: datastore.guid },
        () => this.#reaugment(vault, datastore),
      );
    }
  }

  /**
   * Takes the vault's gate itself, so a caller that already holds it must not call this. The
   * returned promise resolves even when the reconciling fails.
   */
  reconcileRewindJournalsForDatastore(vault: UserVault, datastoreGuid: string): Promise<void> {
    const { id: vaultId, path: vaultPath, databasePath: vaultDbPath } = vault;
    const { logger, threads } = this.#services;
    return this.#attempt("Rewind reconcile failed for datastore", { vaultId, datastoreGuid }, async () => {
      const gate = getVaultCommitGate();
      // Stands before the `try`: if the gate can't be had, there is nothing to release.
      await gate.acquire(vaultId, "manual");
      try {
        const outcomes = await threads.reconcile({ vaultId, vaultPath, vaultDbPath, datastoreGuid });
        // Returning here still passes through `finally`, so the gate is freed without a log entry.
        if (outcomes.length === 0) return;
        logger.info("[DatastoreSubsystem] Reconciled rewind journals", { datastoreGuid, outcomes });
      } finally {
        gate.release(vaultId);
      }
    });
  }

  async #reaugment(vault: UserVault, { _id: datastoreId, guid: datastoreGuid }: Datastore): Promise<void> {
    // Looked up at each call and may be absent, in which case nothing is resumed or logged.
    const augmentation = findService(ServiceTokens.AugmentationSubsystem);
    const target = { vaultId: vault.id, datastoreGuid, datastoreId };
    const summary = await augmentation?.reaugmentOwedRewinds(target);
    // Logs when either count is above zero: 0 re-enqueued and 1 swept is still reported, 0 and 0
    // is not.
    if (!summary || summary.reenqueued + summary.sweptSidecar === 0) return;
    const { logger } = this.#services;
    logger.info("[DatastoreSubsystem] Resumed owed rewind re-augmentation", { ...target, summary });
  }

  /** The active vault may be another one than the folder's. */
  async #findVaultOf(datastoreDir: string): Promise<UserVault | undefined> {
    const context = await this.#services.contextService?.getActiveUserContext();
    // The separator keeps a vault at `/data/a` from claiming a folder below `/data/ab`.
    const record = context?.vaults.find(({ path }) => datastoreDir.startsWith(`${path}${sep}`));
    return record && openUserVault(record.id, this.#services);
  }

  /**
   * Awaits the work inside the `try`, so that a rejection is caught here as well as a direct
   * throw. Callers can't tell a failure from success.
   */
  async #attempt(failure: string, details: object, work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.#services.logger.warn(`[DatastoreSubsystem] ${failure}`, { ...details, error: messageOf(error) });
    }
  }
}
