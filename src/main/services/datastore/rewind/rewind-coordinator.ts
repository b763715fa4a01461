/*
 * Serves the two things a caller can ask about going back to an earlier event: a look at what
 * would happen, and the change itself. Both leave the heavy work to `threads` and give it a
 * temporary folder under a fresh UUID, which a `finally` removes whether the work succeeds, throws
 * or is aborted. The real run first probes the tip, then waits for the vault's commit gate and
 * holds it until its folder is gone. A rewind that stops for want of confirmation comes back as an
 * ordinary outcome, not as an error.
 */
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { parseEnvBoolean } from "../../../core/platform/environment-switches.ts";
import { followWriter } from "../../../database/long-writes.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { ImportFolders } from "../../../features/import-v2/framework/import-folders.ts";
import type { RegionScope } from "../../../features/import-v2/framework/region-scope.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { RewindPreview } from "../review/review-records.ts";
import type { RewindConfirmation } from "./mass-deletion-consent.ts";
import type { RewindOutcome } from "./rewind-outcome.ts";
import type { RewindThreads } from "./rewind-threads.ts";

export interface DatastoreRewind {
  readonly datastoreGuid: string;
  /**
   * Handed to `followWriter` as the `source` of the long write; the log details go by the guid
   * instead.
   */
  readonly datastoreName?: string | undefined;
  /** The event after which the datastore had the wanted state. */
  readonly targetSequence: number;
  readonly confirmation?: RewindConfirmation | undefined;
  readonly regionScope?: RegionScope | undefined;
}

export interface RewindCoordinatorServices {
  readonly threads: RewindThreads;
  readonly logger: NamedLogger;
}

/** Takes a datastore back to an earlier state by a new event at the end of its history. */
export class RewindCoordinator {
  readonly #services: RewindCoordinatorServices;
  readonly #folders = new ImportFolders(join(tmpdir(), "kestrune-rewind"));

  constructor(services: RewindCoordinatorServices) {
    this.#services = services;
  }

  /** Tells what `rewind` would do, and changes nothing. */
  async preview(
    { id: vaultId, path: vaultPath, databasePath: vaultDbPath }: UserVault,
    target: Pick<DatastoreRewind, "datastoreGuid" | "targetSequence">,
    signal?: AbortSignal,
  ): Promise<RewindPreview> {
    // Unlike `rewind`, this takes no gate: it doesn't wait for a running writer, and what it tells
    // may be out of date by the time the rewind starts.
    const previewId = randomUUID();
    try {
      const tempDir = await this.#folders.create(previewId, vaultPath);
      return await this.#services.threads.preview(
        { vaultId, vaultPath, vaultDbPath, ...target, tempDir },
        signal,
      );
    } finally {
      await this.#folders.remove(previewId);
    }
  }

  /** Nobody else writes to the vault meanwhile. */
  async rewind(vault: UserVault, rewind: DatastoreRewind, signal?: AbortSignal): Promise<RewindOutcome> {
    const { threads, logger } = this.#services;
    const location = { vaultId: vault.id, vaultPath: vault.path, vaultDbPath: vault.databasePath };
    // `rewind` is spread whole, so `confirmation` and `regionScope` reach the threads without
    // being named here.
    const task = { ...location, ...rewind };
    const { datastoreGuid, datastoreName, targetSequence } = rewind;
    // Read before the gate is held, so another writer may still move the tip while this call
    // waits. The value goes along in the task as `probedTip`.
    const probedTip = await threads.probe(task);
    const details = { vaultId: vault.id, datastoreGuid, targetSequence };
    logger.info("Starting rewind", { ...details, tip: probedTip });

    const gate = getVaultCommitGate();
    // Stands before the `try`: if the wait fails or is aborted, there is neither a folder to
    // remove nor a gate to release.
    await gate.acquire(vault.id, "manual", signal);
    const rewindId = randomUUID();
    try {
      await this.#folders.removeLeftovers([]);
      const tempDir = await this.#folders.create(rewindId, vault.path);
      const outcome = await threads.rewind(
        {
          ...task,
          probedTip,
          tempDir,
          // What no job will ever do must not be owed.
          graphProjectionEnabled: parseEnvBoolean(process.env.KESTRUNE_GRAPH_PROJECTION_ENABLED, false),
        },
        {
          signal,
          onWriting: followWriter(vault.databasePath, { work: "going-back", source: datastoreName }),
        },
      );
      // Both branches return the same object, so a caller has to look at `status`: a resolved
      // promise alone doesn't mean that the datastore was changed.
      if (outcome.status === "completed") logger.info("Rewind complete", { ...details, ...outcome });
      else
        logger.warn("Rewind halted pending mass-deletion confirmation (no write)", {
          ...details,
          ...outcome,
        });
      return outcome;
    } finally {
      await this.#folders.remove(rewindId);
      gate.release(vault.id);
    }
  }
}
