import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { NULL_EXECUTION_CONTEXT } from "../../../../database/context/null-execution-context.ts";
import { tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { AugmentationJob } from "../augmentation-job.ts";
import type { AugmentationJobDb, NewTask } from "../augmentation-job-db.ts";
import { AugmentationJobRegistry, type JobCreation } from "../augmentation-job-registry.ts";
import type { AugmentationJobContext } from "../augmentation-runner.ts";
import { createJobDb } from "../job-db-files.ts";

export const VAULT_ID = "vault-1a";
export const BY_USER = JSON.stringify({ actorType: "user", actorId: "ada", vaultId: VAULT_ID });

export interface LoggedLine {
  readonly level: keyof NamedLogger;
  readonly message: string;
}

export interface TempJobs {
  readonly vault: QueryConnection;
  readonly registry: AugmentationJobRegistry;
  readonly folder: string;
  readonly logger: NamedLogger;
  readonly logged: LoggedLine[];
  /** A job for a datastore of its own, unless another is named. */
  create(creation?: Partial<JobCreation>, snapshot?: string): Promise<AugmentationJob>;
  /** The same with its task database, which holds a task for each payload. */
  createFilled(payloads: readonly unknown[], creation?: Partial<JobCreation>): Promise<FilledJob>;
}

export interface FilledJob {
  readonly job: AugmentationJob;
  readonly jobDb: AugmentationJobDb;
  readonly context: AugmentationJobContext;
}

/** The jobs of a vault that is gone after the test. */
export function tempJobs(vault = tempVault()): TempJobs {
  const registry = new AugmentationJobRegistry(() => vault);
  const folder = tempFolder();
  const logged: LoggedLine[] = [];
  const log = (level: keyof NamedLogger) => (message: string) => void logged.push({ level, message });
  const logger = { debug: log("debug"), info: log("info"), warn: log("warn"), error: log("error") };
  const create: TempJobs["create"] = (creation = {}, snapshot = BY_USER) => {
    const { augmentationType = "embedding", sourceType = "import" } = creation;
    const datastoreGuid = creation.datastoreGuid ?? randomUUID();
    const job = { ...creation, augmentationType, sourceType, datastoreGuid, vaultId: VAULT_ID };
    return registry.createJob(job, snapshot);
  };
  return {
    vault,
    registry,
    folder,
    logged,
    logger,
    create,
    async createFilled(payloads, creation) {
      const job = await create(creation);
      const { jobId, augmentationType } = job;
      const jobDb = createJobDb(folder, jobId, augmentationType);
      onTestFinished(() => jobDb.close());
      jobDb.insertTasks(payloads.map(toTask));
      jobDb.markQueueFilled();
      const abortController = new AbortController();
      const executionContext = NULL_EXECUTION_CONTEXT;
      return { job, jobDb, context: { jobId, executionContext, jobDb, registry, abortController, logger } };
    },
  };
}

function toTask(payload: unknown, sequence: number): NewTask {
  return { taskId: `task-${sequence}`, sequence, payloadJson: JSON.stringify(payload) };
}
