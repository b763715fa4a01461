import { wait } from "../../../libs/wait.ts";
import { type AugmentationJob, AugmentationPauseReason } from "./augmentation-job.ts";
import type { AugmentationJobRegistry } from "./augmentation-job-registry.ts";
import {
  type AugmentationContextSnapshot,
  checkActorResume,
  parseContextSnapshot,
  type RecoveryOptions,
} from "./context-snapshot.ts";

export interface ResumableJob {
  readonly job: AugmentationJob;
  readonly snapshot: AugmentationContextSnapshot;
  /** How long to wait before it goes on. */
  readonly delayMs: number;
}

/** The application has better things to do right after its start. */
const DEFAULT_RESUME_DELAY_MS = 15_000;
const STORAGE_CHECK_MS = 2000;

const { CREDENTIALS_EXPIRED, USER_PAUSE, WAIT_FOR_QUOTA } = AugmentationPauseReason;

/** The jobs that go on by themselves, oldest first. The others wait for the user. */
export function findResumableJobs(
  registry: AugmentationJobRegistry,
  vaultId: string,
  options: RecoveryOptions = {},
  now = Date.now(),
): ResumableJob[] {
  return registry.findInterruptedJobs(vaultId).flatMap((job) => {
    const { status, pauseReason } = job;
    if (status !== "pending_resume" || pauseReason === CREDENTIALS_EXPIRED || pauseReason === USER_PAUSE) {
      return [];
    }
    const parsed = parseContextSnapshot(job.contextSnapshot);
    if (!parsed.ok || checkActorResume(job, parsed.snapshot, options) !== undefined) return [];
    return [{ job, snapshot: parsed.snapshot, delayMs: resumeDelay(job, now) }];
  });
}

/**
 * Ends as soon as keys can be read, which the user may allow hours later, or not at all: then the signal ends it. A job
 * that was paused as `SECURE_STORAGE_LOCKED` goes on after it.
 */
export async function waitForSecureStorage(
  encryption: { isEncryptionAvailable(): boolean },
  signal: AbortSignal,
): Promise<void> {
  while (!encryption.isEncryptionAvailable()) await wait(STORAGE_CHECK_MS, signal);
}

function resumeDelay({ pauseReason, resumeAfter }: AugmentationJob, now: number): number {
  const isWaiting = pauseReason === WAIT_FOR_QUOTA && resumeAfter !== null && resumeAfter > now;
  return isWaiting ? resumeAfter - now : DEFAULT_RESUME_DELAY_MS;
}
