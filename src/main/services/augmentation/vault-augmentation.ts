import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { isVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import { messageOf } from "../../libs/message-of.ts";
import { Turns } from "../../libs/turns.ts";
import type { JobEnvironment, JobServices } from "./control/job-environment.ts";
import { VaultJobs } from "./control/vault-jobs.ts";
import {
  type AugmentationJob,
  type AugmentationSourceType,
  isActiveStatus,
} from "./jobs/augmentation-job.ts";
import { AugmentationJobRegistry } from "./jobs/augmentation-job-registry.ts";
import { JobStopped } from "./jobs/augmentation-runner.ts";
import type { TempDbConsumerRegistry } from "./jobs/temp-db-consumer-registry.ts";
import type { ImportOperationCompleted } from "./operations/import-operation-completed.ts";
import { OwedImports } from "./owed/owed-imports.ts";
import { OwedRewinds, type OwedRewindsOutcome } from "./owed/owed-rewinds.ts";

export interface VaultAugmentationParts {
  readonly vaultId: string;
  readonly vaultDataDir: string;
  readonly databasePath: string;
  /** Is asked at each use, since a refresh may have closed the last connection. */
  readonly connect: () => QueryConnection;
  readonly tempDbs: TempDbConsumerRegistry;
  readonly services: JobServices;
}

const UNTIL_NEXT_LOOK_MS = 60_000;

/** All that is derived from the blocks of one vault, from its opening until another one is opened. */
export class VaultAugmentation {
  readonly vaultId: string;
  readonly vaultDataDir: string;
  readonly registry: AugmentationJobRegistry;
  readonly jobs: VaultJobs;
  readonly #services: JobServices;
  readonly #imports: OwedImports;
  readonly #rewinds: OwedRewinds;
  readonly #lifetime = new AbortController();
  /** Of each datastore, only one import or way back at a time is turned into jobs. */
  readonly #turns = new Turns();
  #nextLook: NodeJS.Timeout | undefined;

  constructor({ vaultId, vaultDataDir, databasePath, connect, tempDbs, services }: VaultAugmentationParts) {
    this.vaultId = vaultId;
    this.vaultDataDir = vaultDataDir;
    this.registry = new AugmentationJobRegistry(connect);
    this.#services = services;
    const lifetime = this.#lifetime.signal;
    const place = { id: vaultId, path: vaultDataDir, databasePath };
    const environment: JobEnvironment = {
      ...services,
      vaultId,
      vaultDataDir,
      isFolderThere: async () => {
        const isThere = await isVaultFolder(place).catch(() => false);
        if (!isThere) this.#lookAgainLater(environment);
        return isThere;
      },
      lifetime,
      registry: this.registry,
    };
    this.jobs = new VaultJobs(environment, {
      onCompleted: (job) => this.#rewinds.completeOwedLedgerForRewindJob(job),
      onEnded: (job) => this.#deriveAfterJob(job),
    });
    const owed = { ...environment, connect, tempDbs };
    this.#imports = new OwedImports({ ...owed, isJobFilled: (job) => this.jobs.isFilled(job) });
    this.#rewinds = new OwedRewinds(owed);
  }

  /** Settles what was interrupted, and has everything go on that was left undone. */
  async start(): Promise<void> {
    await this.jobs.runRecoveryScan((job) => this.#imports.isJobOwed(job));
    this.wake();
  }

  /** Has everything go on for which something was in the way. */
  wake(): void {
    if (this.#lifetime.signal.aborted) return;
    this.jobs.startWaitingJobs();
    for (const datastoreGuid of this.#imports.listDatastoreGuids()) {
      this.#inBackground(datastoreGuid, () => this.#deriveOwed(datastoreGuid));
    }
  }

  /** The jobs go on when the vault is next opened. They may still be at work for a moment. */
  async stop(): Promise<void> {
    const { active, logger } = this.#services;
    this.#lifetime.abort();
    clearTimeout(this.#nextLook);
    for (const jobId of active.abortAll(this.vaultId, new JobStopped())) {
      logger.info("Active job aborted during shutdown", { jobId });
    }
    await this.registry.suspendJobs(this.vaultId);
  }

  /** The folder may lie on a drive that comes back after hours. All waits for it meanwhile. */
  #lookAgainLater({ isFolderThere, logger }: Pick<JobEnvironment, "isFolderThere" | "logger">): void {
    if (this.#lifetime.signal.aborted) return;
    const look = async () => {
      this.#nextLook = undefined;
      if (!(await isFolderThere())) return;
      await this.jobs.examinePendingJobs((job) => this.#imports.isJobOwed(job));
      this.wake();
    };
    this.#nextLook ??= setTimeout(() => {
      look().catch((error) => {
        const details = { vaultId: this.vaultId, error: messageOf(error) };
        logger.error("What waits for the vault's folder could not go on", details);
      });
    }, UNTIL_NEXT_LOOK_MS);
  }

  async deriveFromImport(event: ImportOperationCompleted): Promise<void> {
    await this.#turns.run(event.datastoreId, () => this.#deriveOwed(event.datastoreId, event));
  }

  async reaugmentRewind(event: ImportOperationCompleted, onlyConsumers?: ReadonlySet<string>): Promise<void> {
    await this.#turns.run(event.datastoreId, () => this.#rewinds.reaugment(event, onlyConsumers));
  }

  reaugmentOwedRewinds(datastore: {
    readonly datastoreGuid: string;
    readonly datastoreId: number;
  }): Promise<OwedRewindsOutcome> {
    return this.#turns.run(datastore.datastoreGuid, () => this.#rewinds.resume(datastore));
  }

  async cancelJobsForDatastore(
    datastoreGuid: string,
    excludeSourceType?: AugmentationSourceType,
  ): Promise<number> {
    const cancel = () => this.jobs.cancelJobsForDatastore(datastoreGuid, excludeSourceType);
    // First the jobs, which may still be reading what goes with the imports. Their end would bring about the next, so nobody
    // waits for it before the imports are forgotten.
    const [cancelled] = await Promise.all([cancel(), this.#imports.forget(datastoreGuid)]);
    // Another may have been about to be created.
    return cancelled + (await this.#turns.run(datastoreGuid, cancel));
  }

  async #deriveOwed(datastoreGuid: string, current?: ImportOperationCompleted): Promise<void> {
    const datastoreId = this.#rewinds.resolveDatastoreIdByGuid(datastoreGuid);
    if (datastoreId !== undefined) await this.#rewinds.resume({ datastoreGuid, datastoreId });
    await this.#imports.derive(datastoreGuid, current);
  }

  #deriveAfterJob({ jobId, datastoreGuid }: AugmentationJob): void {
    if (this.#lifetime.signal.aborted) return;
    const status = this.registry.getJob(jobId)?.status;
    if (status === undefined || isActiveStatus(status)) return;
    // What has just failed would go on failing for ever if it were tried again at once.
    const isCompleted = status === "completed";
    this.#inBackground(datastoreGuid, () =>
      isCompleted ? this.#deriveOwed(datastoreGuid) : this.#imports.derive(datastoreGuid),
    );
  }

  #inBackground(datastoreGuid: string, work: () => Promise<void>): void {
    this.#turns
      .run(datastoreGuid, work)
      .catch((error) =>
        this.#services.logger.error("What a datastore is owed could not be derived", {
          vaultId: this.vaultId,
          datastoreGuid,
          error: messageOf(error),
        }),
      );
  }
}
