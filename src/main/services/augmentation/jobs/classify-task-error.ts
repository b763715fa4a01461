import { HttpError } from "../../../core/errors/http-error.ts";
import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import { createDefaultRecoveryHandlers } from "../../../core/errors/recovery/default-recovery-handlers.ts";
import { createRecoveryExecutor } from "../../../core/errors/recovery/execute-with-recovery.ts";
import type { RecoveryAction } from "../../../core/errors/recovery/recovery-handler.ts";
import { isServiceError, type ServiceError } from "../../../core/errors/service-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import type { AugmentationType } from "./augmentation-job.ts";
import type { AugmentationTask } from "./augmentation-job-db.ts";
import { countRecords } from "./split-task.ts";

export interface TaskRecovery {
  readonly action: RecoveryAction;
  readonly error: ServiceError;
}

const RATE_LIMIT_PAUSE_MS = 60_000;
/** An account that is used up stays so until its owner does something, or a new month begins. */
const USED_UP_PAUSE_MS = 15 * 60_000;

/** What to do about the failure of an outside service. Nothing for any other error. */
export async function classifyTaskError(
  error: unknown,
  augmentationType: AugmentationType,
  task: AugmentationTask,
): Promise<TaskRecovery | undefined> {
  if (!isServiceError(error)) return undefined;
  let advice: RecoveryAction | undefined;
  const executor = createRecoveryExecutor({
    handlers: createDefaultRecoveryHandlers(),
    onRecoveryAction: (action) => {
      advice = action;
    },
  });
  const context = {
    serviceId: augmentationType,
    operation: "executeTask",
    attempt: task.attempts,
    batchSize: countRecords(task),
    metadata: { taskId: task.taskId },
  };
  await executor.execute(
    () => Promise.reject(error),
    context,
    () => undefined,
  );
  const action = advice ? waitWhereRefused(advice, error) : adviseOnTimeout(error);
  return action && { action, error };
}

/** A service that has had enough says nothing about the task, even if it doesn't say when to come back. */
function waitWhereRefused(advice: RecoveryAction, error: ServiceError): RecoveryAction {
  if (advice.type === "switch_provider") return { type: "wait_for_quota", retryAfterMs: USED_UP_PAUSE_MS };
  const isRateLimited =
    error instanceof RateLimitError || (error instanceof HttpError && error.isRateLimited);
  return isRateLimited && advice.type === "retry_with_backoff"
    ? { type: "wait_for_quota", retryAfterMs: RATE_LIMIT_PAUSE_MS }
    : advice;
}

function adviseOnTimeout(error: ServiceError): RecoveryAction | undefined {
  return error instanceof TimeoutError ? { type: "retry" } : undefined;
}
