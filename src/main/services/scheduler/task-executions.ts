import { randomUUID } from "node:crypto";
import { SchedulerEventType } from "../../../../shared/channels/scheduler.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { addExecutionRecord } from "../../database/storage/scheduled-task-storage.ts";
import { runScheduledAction, type ScheduledActionRunner, type TaskTrigger } from "./run-scheduled-action.ts";
import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";
import { toError } from "./to-error.ts";

interface TaskExecutionsOptions {
  readonly logger: NamedLogger;
  readonly database: () => DatabaseAPI;
  readonly publish: (eventName: string, payload: Record<string, unknown>) => void;
  /** Hears when nothing works on a task any more. */
  readonly onTaskIdle: (taskId: string) => Promise<void>;
}

/** Runs tasks, keeps their history and knows which are being worked on. One task can have several runs at once. */
export class TaskExecutions {
  /** Who does the work. Without it every run fails. */
  runner: ScheduledActionRunner = {};
  readonly #options: TaskExecutionsOptions;
  readonly #activeExecutionCounts = new Map<string, number>();

  constructor(options: TaskExecutionsOptions) {
    this.#options = options;
  }

  isExecuting(taskId: string): boolean {
    return this.#activeExecutionCounts.has(taskId);
  }

  /** Gives the execution's id at its end. A failed run is recorded and announced, not thrown. */
  async executeTask(config: ScheduledTaskConfig, trigger: TaskTrigger): Promise<string> {
    const { logger, publish } = this.#options;
    const { id: taskId, actionId } = config;
    const executionId = randomUUID();
    const startedAt = Date.now();
    this.#markTaskExecutionStarted(taskId);
    logger.info("[SchedulerSubsystem] Executing task", { taskId, executionId, actionId, trigger });
    publish(SchedulerEventType.TASK_STARTED, { taskId, executionId, timestamp: startedAt });
    try {
      await runScheduledAction(this.runner, config, trigger);
      const durationMs = await this.#record(taskId, startedAt);
      publish(SchedulerEventType.TASK_COMPLETED, { taskId, executionId, durationMs, timestamp: Date.now() });
      logger.info("[SchedulerSubsystem] Task completed", { taskId, executionId, durationMs });
    } catch (failure) {
      const error = toError(failure);
      const durationMs = await this.#record(taskId, startedAt, error);
      publish(SchedulerEventType.TASK_FAILED, { taskId, executionId, error, timestamp: Date.now() });
      const { message } = error;
      logger.error("[SchedulerSubsystem] Task failed", { taskId, executionId, error: message, durationMs });
    } finally {
      await this.#markTaskExecutionCompleted(taskId);
    }
    return executionId;
  }

  clear(): void {
    this.runner = {};
    this.#activeExecutionCounts.clear();
  }

  /** Gives how long the run took. */
  async #record(taskId: string, startedAt: number, error?: Error): Promise<number> {
    const durationMs = Date.now() - startedAt;
    await addExecutionRecord(this.#options.database(), {
      scheduled_task_id: taskId,
      success: !error,
      executed_at: startedAt,
      duration_ms: durationMs,
      error: error?.message ?? null,
      error_details: error ? JSON.stringify({ stack: error.stack }) : null,
    });
    return durationMs;
  }

  #markTaskExecutionStarted(taskId: string): void {
    this.#activeExecutionCounts.set(taskId, (this.#activeExecutionCounts.get(taskId) ?? 0) + 1);
  }

  async #markTaskExecutionCompleted(taskId: string): Promise<void> {
    const remaining = (this.#activeExecutionCounts.get(taskId) ?? 1) - 1;
    if (remaining > 0) {
      this.#activeExecutionCounts.set(taskId, remaining);
      return;
    }
    this.#activeExecutionCounts.delete(taskId);
    await this.#options.onTaskIdle(taskId);
  }
}
