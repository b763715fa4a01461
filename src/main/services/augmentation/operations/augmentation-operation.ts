import type { AugmentationType } from "../jobs/augmentation-job.ts";
import type { AugmentationRunner } from "../jobs/augmentation-runner.ts";
import type { ImportOperationCompleted } from "./import-operation-completed.ts";

/** `reason` is short and in kebab-case. */
export type OperationGateResult = { readonly ok: true } | { readonly ok: false; readonly reason: string };

export type OperationRunResult =
  | { readonly status: "completed"; readonly jobId: string }
  | { readonly status: "skipped"; readonly reason: string }
  | { readonly status: "failed"; readonly reason: string; readonly cause?: unknown };

/** One kind of data that is derived from each import, after it has ended. */
export interface AugmentationOperation {
  readonly name: string;
  readonly version: string;
  /** Under this name the operation is owed the temporary database of each import. */
  readonly consumerName: string;
  readonly requirements: Readonly<Record<string, unknown>>;
  readonly sourcePreference: string;
  /** Decides from the event and what is cheap to know. Changes nothing. */
  shouldRun(event: ImportOperationCompleted): Promise<OperationGateResult>;
  /**
   * Has a job created, as a rule. Once it returns, the temporary database may be gone: the job's tasks hold all that
   * they need. When something was in the way, such as an earlier job, it is called again later for the same import.
   */
  execute(event: ImportOperationCompleted): Promise<OperationRunResult>;
}

/** What the runner's `populateTaskQueue` is given, whole. These fields are also read by whoever creates the job. */
export interface JobSourceConfig {
  readonly datastoreGuid?: string;
  readonly importId?: string;
  readonly reaugment?: { readonly rewindEventSequence: number };
}

/** What operations use of the subsystem that runs them. */
export interface AugmentationHost {
  /**
   * Creates a job, fills its queue and starts it as soon as it may run. `contextSnapshot` is JSON with at least
   * `actorType`, `actorId` and `vaultId`. Null when no job could be made; fails where the datastore has one already.
   */
  createAndRunJob(
    augmentationType: AugmentationType,
    sourceConfig: JobSourceConfig,
    contextSnapshot: string,
    configJson?: string,
  ): Promise<string | null>;
  /** While the vault changes to another embedding model, nothing may be embedded with the old one. */
  isSwitchInProgress(vaultId: string): boolean;
}

/** An operation of the application, with the runner of its jobs unless somebody else registers that. */
export interface OfferedOperation {
  readonly operation: AugmentationOperation;
  readonly runner?: AugmentationRunner;
}

/** Imports what the operation needs only when it is called: after the start, or with the first import. */
export type OperationLoader = (host: AugmentationHost) => Promise<OfferedOperation>;
