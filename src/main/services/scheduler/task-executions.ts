import { randomUUID } from "node:crypto";
import { SchedulerEventType } from "../../../../shared/channels/scheduler.ts";
import { INTERRUPTED_RUN } from "../../../../shared/scheduler/interrupted-run.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { addExecutionRecord, endExecutionRecord } from "../../database/storage/scheduled-task-storage.ts";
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

/** A run that has ended. */
export interface EndedRun {
  readonly executionId: string;
  /** Why it failed. */
  readonly error?: string;
  /** What is missing of its work, although it has not failed. */
  readonly shortfall?: string;
}

/** Runs tasks, keeps their history and knows which are being worked on. One task can have several runs at once. */
export class TaskExecutions {
  /** Who does the work. Without it every run fails. */
  runner: ScheduledActionRunner = {};
  readonly #options: TaskExecutionsOptions;
  readonly #activeExecutionCounts = new Map<string, number>();
  readonly #openRecords = new Set<number>();
  #isEnding = false;

  constructor(options: TaskExecutionsOptions) {
    this.#options = options;
  }

  isExecuting(taskId: string): boolean {
    return this.#activeExecutionCounts.has(taskId);
  }

  /** The ids of the records whose runs go on: until they end, these say that they were interrupted. */
  get openRecords(): readonly number[] {
    return [...this.#openRecords];
  }

  /** Answers at the run's end. A failed run is recorded and announced, not thrown. */
  async executeTask(config: ScheduledTaskConfig, trigger: TaskTrigger): Promise<EndedRun> {
    const { logger, publish } = this.#options;
    const { id: taskId, actionId } = config;
    const executionId = randomUUID();
    const startedAt = Date.now();
    this.#markTaskExecutionStarted(taskId);
    logger.info("[SchedulerSubsystem] Executing task", { taskId, executionId, actionId, trigger });
    publish(SchedulerEventType.TASK_STARTED, { taskId, executionId, timestamp: startedAt });
    const opening = this.#openRecord(taskId, startedAt);
    try {
      const shortfall = await runScheduledAction(this.runner, config, trigger);
      const durationMs = await this.#record(taskId, startedAt, opening, { shortfall });
      publish(SchedulerEventType.TASK_COMPLETED, { taskId, executionId, durationMs, timestamp: Date.now() });
      logger.info("[SchedulerSubsystem] Task completed", { taskId, executionId, durationMs });
      return { executionId, ...(shortfall && { shortfall }) };
    } catch (failure) {
      const error = toError(failure);
      if (this.#isEnding) {
        logger.info("[SchedulerSubsystem] Task interrupted", { taskId, executionId, error: error.message });
        return { executionId, error: INTERRUPTED_RUN };
      }
      const durationMs = await this.#record(taskId, startedAt, opening, { error });
      publish(SchedulerEventType.TASK_FAILED, { taskId, executionId, error, timestamp: Date.now() });
      const { message } = error;
      logger.error("[SchedulerSubsystem] Task failed", { taskId, executionId, error: message, durationMs });
      return { executionId, error: message };
    } finally {
      await this.#markTaskExecutionCompleted(taskId);
    }
  }

  /** What fails from now on was cut off by the application's end, as its record says already. */
  expectEnd(): void {
    this.#isEnding = true;
  }

  clear(): void {
    this.runner = {};
    this.#activeExecutionCounts.clear();
  }

  /** Nobody could tell of the run later on if the application ended during it. The run doesn't wait for this. */
  async #openRecord(taskId: string, startedAt: number): Promise<number | undefined> {
    try {
      const id = await addExecutionRecord(this.#options.database(), {
        scheduled_task_id: taskId,
        executed_at: startedAt,
        success: false,
        duration_ms: 0,
        error: INTERRUPTED_RUN,
        error_details: null,
      });
      this.#openRecords.add(id);
      return id;
    } catch (error) {
      const { message } = toError(error);
      this.#options.logger.warn("[SchedulerSubsystem] A run is recorded only at its end", {
        taskId,
        error: message,
      });
      return undefined;
    }
  }

  /** Gives how long the run took. */
  async #record(
    taskId: string,
    startedAt: number,
    opening: Promise<number | undefined>,
    { error, shortfall }: { readonly error?: Error; readonly shortfall?: string | undefined },
  ): Promise<number> {
    const durationMs = Date.now() - startedAt;
    const database = this.#options.database();
    const end = {
      success: !error,
      duration_ms: durationMs,
      error: error?.message ?? shortfall ?? null,
      error_details: error ? JSON.stringify({ stack: error.stack }) : null,
    };
    const id = await opening;
    if (id === undefined || !(await endExecutionRecord(database, id, end))) {
      await addExecutionRecord(database, { ...end, scheduled_task_id: taskId, executed_at: startedAt });
    }
    if (id !== undefined) this.#openRecords.delete(id);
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
