import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import { AugmentationPauseReason } from "./augmentation-job.ts";
import type { AugmentationTask } from "./augmentation-job-db.ts";
import type { AugmentationJobContext } from "./augmentation-runner.ts";
import type { TaskRecovery } from "./classify-task-error.ts";
import { countRecords, splitTask } from "./split-task.ts";

export type PauseCallback = (reason: AugmentationPauseReason, resumeAfter?: number) => void;

/** Tasks with so many records are not split any further. */
const REDUCE_BATCH_FLOOR = 1;
const HALF = 0.5;

/** Does to the task and its job what was advised. Answers whether the job is now paused. */
export async function applyRecoveryAction(
  context: AugmentationJobContext,
  task: AugmentationTask,
  { action, error }: TaskRecovery,
  onPause?: PauseCallback,
): Promise<boolean> {
  const { jobId, jobDb, logger } = context;
  const { taskId } = task;
  switch (action.type) {
    case "retry":
    case "retry_with_backoff":
      // A single record that is always refused must not take the others along.
      if (task.attempts + 1 >= task.maxAttempts && countRecords(task) > REDUCE_BATCH_FLOOR) {
        reduceBatch(context, task, HALF);
      } else jobDb.requeueTask(taskId);
      return false;
    case "reduce_batch":
      reduceBatch(context, task, action.factor);
      return false;
    case "wait_for_quota": {
      const { retryAfterMs } = action;
      const resumeAfter = Date.now() + retryAfterMs;
      jobDb.returnTask(taskId);
      logger.info("Job paused for quota", { jobId, retryAfterMs, resumeAfter });
      return pauseJob(context, AugmentationPauseReason.WAIT_FOR_QUOTA, resumeAfter, onPause);
    }
    case "refresh_credentials":
    case "configure_credentials":
      jobDb.returnTask(taskId);
      logger.warn("Job paused — credentials expired", { jobId });
      return pauseJob(context, AugmentationPauseReason.CREDENTIALS_EXPIRED, undefined, onPause);
    case "abort": {
      const reason = sanitizeErrorText(action.reason);
      jobDb.markTaskFailed(taskId, reason);
      logger.warn("Task aborted", { taskId, reason });
      return false;
    }
    case "skip":
      jobDb.markTaskSkipped(taskId, "skipped by error handler");
      return false;
    case "notify_user":
      logger.warn(`User notification: ${action.message}`, { jobId, severity: action.severity });
      break;
  }
  jobDb.markTaskFailed(taskId, sanitizeErrorText(error.message));
  return false;
}

/** Never fails: a job that can't be paused goes on, and soon finds a reason to pause again. */
export async function pauseJob(
  { jobId, registry, logger }: AugmentationJobContext,
  reason: AugmentationPauseReason,
  resumeAfter: number | undefined,
  onPause: PauseCallback | undefined,
): Promise<boolean> {
  try {
    // Somebody may have ended it meanwhile.
    if (await registry.pauseJob(jobId, reason, resumeAfter)) onPause?.(reason, resumeAfter);
    return true;
  } catch (error) {
    logger.warn("Job could not be paused", { jobId, reason, error: messageOf(error) });
    return false;
  }
}

function reduceBatch(
  { jobDb, logger }: AugmentationJobContext,
  task: AugmentationTask,
  factor: number,
): void {
  const { taskId } = task;
  const originalSize = countRecords(task);
  if (originalSize <= REDUCE_BATCH_FLOOR) {
    jobDb.markTaskSkipped(taskId, "record too large to embed (reduce_batch floor)");
    logger.warn("Task skipped — single record too large", { taskId });
    return;
  }
  splitTask(jobDb, task, factor, logger);
  logger.info("Task split by reduce_batch", { taskId, factor, originalSize });
}
