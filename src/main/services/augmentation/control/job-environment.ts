import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { type AugmentationType, type EndedJobStatus, isActiveStatus } from "../jobs/augmentation-job.ts";
import type { AugmentationJobRegistry } from "../jobs/augmentation-job-registry.ts";
import type { AugmentationRunner } from "../jobs/augmentation-runner.ts";
import type { RecoveryOptions } from "../jobs/context-snapshot.ts";
import type { ActiveJobs } from "./active-jobs.ts";

export interface JobServices {
  readonly active: ActiveJobs;
  readonly runners: ReadonlyMap<AugmentationType, AugmentationRunner>;
  readonly recovery: RecoveryOptions;
  readonly logger: NamedLogger;
  readonly publish: (eventName: string, payload: object) => void;
  /** Has the window read the vault's jobs again. */
  readonly announceChange: (vaultId: string) => void;
  /** On whose behalf the workers of a job act. */
  readonly getExecutionContext: () => ExecutionContext | undefined;
  readonly isEncryptionAvailable: () => boolean;
  /** While the vault changes to another embedding model, no job may embed with the old one. */
  readonly isSwitchInProgress: (vaultId: string) => boolean;
}

/** What the jobs of a vault work with from its opening on, also when another vault is opened before they have ended. */
export interface JobEnvironment extends JobServices {
  readonly vaultId: string;
  readonly vaultDataDir: string;
  /** The work of jobs is listed in the vault's folder, which may be locked or on a drive that was pulled out. */
  readonly isFolderThere: () => Promise<boolean>;
  readonly registry: AugmentationJobRegistry;
  /** Aborted when the vault is left. */
  readonly lifetime: AbortSignal;
}

/** Ends a job whatever it waits for. False when it had ended before. */
export async function endJob(
  registry: AugmentationJobRegistry,
  jobId: string,
  status: EndedJobStatus,
): Promise<boolean> {
  const current = registry.getJob(jobId)?.status;
  return (
    current !== undefined && isActiveStatus(current) && registry.transitionStatus(jobId, current, status)
  );
}
