/*
 * Finishes deletions that an earlier run of the application left half done. For a given vault it
 * scans for interrupted deletions, resumes them one after another through the saga, and then
 * deletes files that deleted datastores left behind. Each resume holds the same guard as a
 * deletion asked for by the user, and is announced and tracked in the same way. A vault stays
 * marked as scanned only if the scan could run, so that a later call can try again.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreDeletionSaga, DatastoreDeletionServices } from "./datastore-deletion-saga.ts";
import { deleteFormerFiles } from "./delete-former-files.ts";
import { DeletionAnnouncer } from "./deletion-announcer.ts";
import type { ResumeDeletionOutcome } from "./deletion-records.ts";
import { scanForInterruptedDeletes } from "./deletion-state.ts";
import type { OperationGuard } from "./operation-guard.ts";
import type { RunningDeletions } from "./running-deletions.ts";

export interface DeleteRecoveryParts {
  readonly services: DatastoreDeletionServices;
  readonly saga: DatastoreDeletionSaga;
  readonly guard: OperationGuard;
  readonly running: RunningDeletions;
}

/** Brings deletions to their end that an end of the application has interrupted. */
export class DeleteRecovery {
  readonly #parts: DeleteRecoveryParts;
  readonly #scannedVaults = new Set<string>();

  constructor(parts: DeleteRecoveryParts) {
    this.#parts = parts;
  }

  /** Does so once in a run of the application, and never fails. */
  async recover(vaultId: string): Promise<void> {
    if (this.#scannedVaults.has(vaultId)) return;
    // Entered before the first await, so that a second call during the scan returns at once
    // instead of resuming the same deletions twice.
    this.#scannedVaults.add(vaultId);
    try {
      // True keeps the vault marked. False or an error leads to the removal of the mark below, so
      // the next call scans again. Former files wait until the resumes are through.
      if (await this.#resumeAll(vaultId)) return await this.#deleteFormerFiles(vaultId);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.error("[DatastoreSubsystem] Delete recovery scan failed", details);
    }
    this.#scannedVaults.delete(vaultId);
  }

  get #logger(): NamedLogger {
    return this.#parts.services.logger;
  }

  /** Answers whether it could look for any. */
  async #resumeAll(vaultId: string): Promise<boolean> {
    const { saga, services } = this.#parts;
    if (!saga.hasWorkerPool()) {
      this.#logger.info("[DatastoreSubsystem] Delete recovery deferred; worker pool not ready", { vaultId });
      return false;
    }
    if (!services.dbInfra) {
      this.#logger.warn("[DatastoreSubsystem] Delete recovery skipped; database infrastructure unavailable", {
        vaultId,
      });
      return false;
    }
    const vault = services.dbInfra.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
    const { examined, resumable, capped } = scanForInterruptedDeletes(vault);
    for (const { _id } of resumable) {
      // Asked before each resume, as shutdown may begin during the one before. The scan still
      // counts as done, and the rest stays interrupted until the next start.
      if (saga.isDeletionAbortRequested()) {
        this.#logger.info(
          "[DatastoreSubsystem] Delete recovery interrupted by shutdown; remaining resumes deferred",
          { vaultId },
        );
        break;
      }
      await this.#runResumeDeletion(vaultId, _id, "recovery-scan");
    }
    if (capped.length > 0) {
      this.#logger.warn(
        "[DatastoreSubsystem] Interrupted deletes past the auto-resume cap; manual resume required",
        { vaultId, datastoreIds: capped.map(({ _id }) => _id) },
      );
    }
    this.#logger.info("[DatastoreSubsystem] Delete recovery scan complete", {
      vaultId,
      examined: examined.length,
      resumed: resumable.length,
      capped: capped.length,
    });
    return true;
  }

  async #deleteFormerFiles(vaultId: string): Promise<void> {
    try {
      // A failure here is only logged, and the vault stays marked, because the scan for
      // interrupted deletions is already done.
      await deleteFormerFiles(await openUserVault(vaultId, this.#parts.services));
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Files of deleted datastores stay for now", details);
    }
  }

  async #runResumeDeletion(vaultId: string, id: number, triggeredBy: string): Promise<void> {
    const { guard, running, saga, services } = this.#parts;
    // Read before the resume, since its name and guid are needed for the events after the
    // datastore is gone.
    const datastore = await services.datastores.getDatastoreById(vaultId, id);
    if (!datastore) return;
    const { guid, name } = datastore;
    const subject = { datastoreId: id, datastoreGuid: guid, datastoreName: name };
    // A deletion that the user has started meanwhile may hold the guard already, and then it does
    // the work itself.
    const hold = guard.acquire(vaultId, id, guid);
    if (!hold.acquired) {
      this.#logger.info("[DatastoreSubsystem] Resume skipped; delete already in progress", {
        vaultId,
        ...subject,
      });
      return;
    }
    const announcer = new DeletionAnnouncer(services, vaultId, subject);
    try {
      const outcome = await running.whileAwake(() => {
        announcer.start();
        return announcer.reportProgress((onProgress) =>
          running.track(saga.resumeDeletion(vaultId, id, triggeredBy, { onProgress })),
        );
      });
      if (outcome.ok) announcer.complete(outcome.blocksDeleted, datastore);
      else this.#announceFailure(announcer, outcome.reason);
    } catch (error) {
      // Caught for each datastore on its own, so that one failing resume does not keep the loop in
      // #resumeAll from the others.
      const details = { vaultId, ...subject, error: messageOf(error) };
      this.#logger.error("[DatastoreSubsystem] Resume threw; will retry on next activation", details);
    } finally {
      guard.release(hold.keys);
    }
  }

  #announceFailure(
    announcer: DeletionAnnouncer,
    reason: (ResumeDeletionOutcome & { ok: false })["reason"],
  ): void {
    // An abort is not announced as a failure, so it only goes to the log.
    if (reason === "aborted") {
      this.#logger.info("[DatastoreSubsystem] Resume aborted; will retry on next activation");
    } else if (reason === "error") {
      announcer.fail(`Resume failed (${reason})`);
    }
  }
}
