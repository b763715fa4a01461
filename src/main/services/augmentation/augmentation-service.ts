import { parseRecord } from "../../../../shared/values.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import type { JobAnswer, JobRequest } from "./augmentation-channel-config.ts";
import { ActiveJobs } from "./control/active-jobs.ts";
import type { JobServices } from "./control/job-environment.ts";
import { DRAIN_TIMEOUT_MS } from "./control/vault-jobs.ts";
import type { AugmentationSourceType, AugmentationType } from "./jobs/augmentation-job.ts";
import type { AugmentationRunner } from "./jobs/augmentation-runner.ts";
import { deleteDatabaseFiles } from "./jobs/delete-database-files.ts";
import { type JobListRequest, type JobListResponse, toJobView } from "./jobs/job-listing.ts";
import type { TempDbConsumerRegistry } from "./jobs/temp-db-consumer-registry.ts";
import type {
  AugmentationHost,
  JobSourceConfig,
  OperationLoader,
} from "./operations/augmentation-operation.ts";
import type { ImportOperationCompleted } from "./operations/import-operation-completed.ts";
import {
  clearOperationRegistry,
  listRegisteredOperations,
  registerOperation,
} from "./operations/operation-registry.ts";
import type { OwedRewindsOutcome } from "./owed/owed-rewinds.ts";
import { VaultAugmentation } from "./vault-augmentation.ts";

export interface ActiveVaultRecord {
  readonly id: string;
  readonly dataPath: string;
  readonly databasePath: string;
}

export interface AugmentationServiceParts {
  readonly services: Omit<JobServices, "active" | "isSwitchInProgress">;
  readonly tempDbs: TempDbConsumerRegistry;
  readonly operations: readonly OperationLoader[];
  readonly registerRunner: (augmentationType: AugmentationType, runner: AugmentationRunner) => void;
  readonly connect: (vaultId: string) => QueryConnection;
  /** Nothing when there is none, or it is being deleted. */
  readonly findActiveVault: () => Promise<ActiveVaultRecord | undefined>;
}

export interface OwedRewindsRequest {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly datastoreId: number;
}

const SWITCH_POLL_MS = 100;
const NOTHING_OWED: OwedRewindsOutcome = { examined: 0, reenqueued: 0, sweptSidecar: 0 };

/** Derives data for one vault at a time, the active one. What other vaults are owed waits until they are opened. */
export class AugmentationService implements AugmentationHost {
  readonly #parts: AugmentationServiceParts;
  readonly #active = new ActiveJobs();
  readonly #switchLocksByVault = new Set<string>();
  #bound: VaultAugmentation | undefined;
  #lastChange: Promise<unknown> = Promise.resolve();
  #isStopping = false;

  constructor(parts: AugmentationServiceParts) {
    this.#parts = parts;
  }

  /** Never fails: an operation that can't be had leaves the others. */
  async registerAugmentationOperations(): Promise<void> {
    const { operations, registerRunner, tempDbs, services } = this.#parts;
    for (const load of operations) {
      try {
        const { operation, runner } = await load(this);
        registerOperation(operation);
        if (runner) registerRunner(runner.augmentationType, runner);
        tempDbs.registerTempDbConsumer(operation.consumerName);
      } catch (error) {
        const event = "augmentation-registration-failed";
        this.#logger.error("Failed to register augmentation operations", { event, error: messageOf(error) });
      }
    }
    this.#logger.info("Augmentation operations registered", {
      event: "augmentation-operations-registered",
      runners: [...services.runners.keys()],
      operations: listRegisteredOperations().map(({ name }) => name),
    });
  }

  /** Never fails: the next call tries again. */
  ensureActiveVaultBound(): Promise<void> {
    return this.#inTurn(async () => {
      try {
        const vault = this.#isStopping ? undefined : await this.#parts.findActiveVault();
        if (vault && !this.#isBoundTo(vault)) await this.#bindToVault(vault);
      } catch (error) {
        this.#logger.warn("Vault bind failed — augmentation will remain unbound", {
          event: "augmentation-vault-bind-failed",
          error: messageOf(error),
        });
      }
    });
  }

  /** Nobody works with the vault any more once this has ended. Fails when that takes too long. */
  leaveVault(vaultId: string): Promise<void> {
    const id = toVaultId(vaultId);
    return this.#inTurn(async () => {
      if (this.#bound?.vaultId === id) await this.#unbindFromVault();
      await this.#active.settle(DRAIN_TIMEOUT_MS, id);
    });
  }

  /** Fails when jobs don't stop in time. They go on at the next start. */
  async shutdown(): Promise<void> {
    this.#isStopping = true;
    await this.#unbindFromVault();
    await this.#active.settle(DRAIN_TIMEOUT_MS);
    clearOperationRegistry();
  }

  async createAndRunJob(
    augmentationType: AugmentationType,
    sourceConfig: JobSourceConfig,
    contextSnapshot: string,
    configJson?: string,
  ): Promise<string | null> {
    const { vaultId } = parseRecord(contextSnapshot) ?? {};
    const bound = await this.#findBound(typeof vaultId === "string" ? vaultId : undefined);
    if (bound) {
      return bound.jobs.createAndRunJob({ augmentationType, sourceConfig, contextSnapshot, configJson });
    }
    if (this.#isStopping) {
      this.#logger.info("Skipping augmentation job creation during shutdown", { augmentationType });
    } else this.#logger.warn("Cannot create job — registry not bound to vault", { augmentationType });
    return null;
  }

  async onImportCompleted(event: ImportOperationCompleted): Promise<void> {
    const { importId, vaultId } = event;
    const bound = await this.#findBound(vaultId);
    if (this.#isStopping) {
      this.#logger.info("Skipping import completion during augmentation shutdown", { importId, vaultId });
    } else if (!bound) {
      this.#logger.info("OPERATION_COMPLETED for a different vault — skipping augmentation", {
        event: "vault-mismatch-skip",
        importId,
        payloadVaultId: vaultId,
        activeVaultId: this.#bound?.vaultId,
      });
    } else if (!event.tempDbPath) {
      this.#logger.info("Import completed without TempDB — nothing to augment", { importId });
    }
    // It waits there until the vault is next opened.
    if (await this.#keepTempDb(event)) await bound?.deriveFromImport(event);
  }

  async reaugmentRewind(event: ImportOperationCompleted, onlyConsumers?: ReadonlySet<string>): Promise<void> {
    const { importId, vaultId } = event;
    const bound = await this.#findBound(vaultId);
    if (bound) return bound.reaugmentRewind(event, onlyConsumers);
    if (this.#isStopping) {
      const details = { importId, vaultId };
      this.#logger.info("Skipping rewind re-augmentation during augmentation shutdown", details);
    } else {
      this.#logger.info(
        "Rewind re-augmentation skipped — vault not bound / mismatch (owed-ledger backstop)",
        { importId, payloadVaultId: vaultId, activeVaultId: this.#bound?.vaultId },
      );
    }
  }

  async reaugmentOwedRewinds({ vaultId, ...datastore }: OwedRewindsRequest): Promise<OwedRewindsOutcome> {
    const bound = await this.#findBound(vaultId);
    return bound ? bound.reaugmentOwedRewinds(datastore) : NOTHING_OWED;
  }

  async cancelJobsForDatastore(
    vaultId: string,
    datastoreGuid: string,
    { excludeSourceType }: { readonly excludeSourceType?: AugmentationSourceType } = {},
  ): Promise<{ readonly cancelled: number }> {
    const bound = await this.#findBound(vaultId);
    return { cancelled: (await bound?.cancelJobsForDatastore(datastoreGuid, excludeSourceType)) ?? 0 };
  }

  async reapJobsForMissingDatastores(vaultId: string, liveGuids: ReadonlySet<string>): Promise<number> {
    const bound = await this.#findBound(vaultId);
    return (await bound?.jobs.reapJobsForMissingDatastores(liveGuids)) ?? 0;
  }

  async getJobs({ vaultId, ...filter }: JobListRequest): Promise<JobListResponse> {
    const bound = await this.#findBound(vaultId);
    return { jobs: bound?.registry.listJobs(bound.vaultId, filter).map(toJobView) ?? [] };
  }

  async handleCancelJob({ jobId, vaultId }: JobRequest): Promise<JobAnswer> {
    const bound = await this.#findBound(vaultId);
    return bound?.jobs.handleCancelJob(jobId) ?? { success: false, jobId };
  }

  async handlePauseJob({ jobId, vaultId }: JobRequest): Promise<JobAnswer> {
    const bound = await this.#findBound(vaultId);
    return bound?.jobs.handlePauseJob(jobId) ?? { success: false, jobId };
  }

  async handleResumeJob({ jobId, vaultId }: JobRequest): Promise<JobAnswer> {
    const bound = await this.#findBound(vaultId);
    return bound?.jobs.handleResumeJob(jobId) ?? { success: false, jobId };
  }

  async acquireSwitchLock(vaultId: string, timeoutMs = 30_000): Promise<void> {
    const id = toVaultId(vaultId);
    this.#switchLocksByVault.add(id);
    const deadline = Date.now() + timeoutMs;
    while (this.hasActiveEmbeddingJobForVault(id) && Date.now() < deadline) await wait(SWITCH_POLL_MS);
    if (this.hasActiveEmbeddingJobForVault(id)) {
      this.releaseSwitchLock(id);
      throw new Error(
        `acquireSwitchLock timeout: embedding job still active for vault ${vaultId} after ${timeoutMs}ms`,
      );
    }
    this.#logger.info("Switch lock acquired", { event: "switch-lock-acquired", vaultId });
  }

  releaseSwitchLock(vaultId: string): void {
    if (this.#switchLocksByVault.delete(toVaultId(vaultId))) this.deriveOwed(vaultId);
  }

  deriveOwed(vaultId: string): void {
    if (this.#bound?.vaultId === toVaultId(vaultId)) this.#bound.wake();
  }

  isSwitchInProgress(vaultId: string): boolean {
    return this.#switchLocksByVault.has(toVaultId(vaultId));
  }

  hasActiveEmbeddingJob(): boolean {
    return this.#bound !== undefined && this.hasActiveEmbeddingJobForVault(this.#bound.vaultId);
  }

  hasActiveEmbeddingJobForVault(vaultId: string): boolean {
    return this.#active.countRunning("embedding", toVaultId(vaultId)) > 0;
  }

  get #logger() {
    return this.#parts.services.logger;
  }

  /** What works with this vault. Nothing when another one is open, or the application ends. */
  async #findBound(vaultId?: string): Promise<VaultAugmentation | undefined> {
    await this.ensureActiveVaultBound();
    if (this.#isStopping || !this.#bound) return undefined;
    return vaultId === undefined || this.#bound.vaultId === toVaultId(vaultId) ? this.#bound : undefined;
  }

  /** The user may have moved the vault's folder. */
  #isBoundTo({ id, dataPath }: ActiveVaultRecord): boolean {
    return this.#bound?.vaultId === id && this.#bound.vaultDataDir === dataPath;
  }

  async #bindToVault({
    id: vaultId,
    dataPath: vaultDataDir,
    databasePath,
  }: ActiveVaultRecord): Promise<void> {
    const { connect, tempDbs, services } = this.#parts;
    await this.#unbindFromVault();
    // Jobs that were stopped when the vault was last left may still be writing.
    await this.#active.settle(DRAIN_TIMEOUT_MS, vaultId);
    if (this.#isStopping) return;
    const vault = new VaultAugmentation({
      vaultId,
      vaultDataDir,
      databasePath,
      tempDbs,
      connect: () => connect(vaultId),
      services: {
        ...services,
        active: this.#active,
        isSwitchInProgress: (id) => this.isSwitchInProgress(id),
      },
    });
    this.#bound = vault;
    try {
      await vault.start();
    } catch (error) {
      await this.#unbindFromVault();
      throw error;
    }
  }

  async #unbindFromVault(): Promise<void> {
    const vault = this.#bound;
    this.#bound = undefined;
    try {
      await vault?.stop();
    } catch (error) {
      // Its next opening takes the jobs for interrupted.
      const details = { vaultId: vault?.vaultId, error: messageOf(error) };
      this.#logger.warn("The jobs of a vault could not be marked as waiting", details);
    }
  }

  /** False when nobody will read the import's temporary database. */
  async #keepTempDb({ importId, vaultId, tempDbPath }: ImportOperationCompleted): Promise<boolean> {
    const { tempDbs } = this.#parts;
    if (!tempDbPath) return false;
    if (tempDbs.listTempDbConsumers().length > 0) {
      await tempDbs.registerTempDb(vaultId, importId, tempDbPath);
      return true;
    }
    this.#logger.info("Nothing is derived from imports — empty registry", { importId });
    await deleteDatabaseFiles(tempDbPath, (file, error) =>
      this.#logger.warn("TempDB file could not be deleted", { file, error: messageOf(error) }),
    );
    return false;
  }

  #inTurn(change: () => Promise<void>): Promise<void> {
    const result = this.#lastChange.then(change);
    this.#lastChange = result.catch(() => {});
    return result;
  }
}
