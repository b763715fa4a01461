/*
 * Delivers the outcome of long-running requests to the windows that asked for them. A task is
 * registered under its id with a timer of its own; a later point-to-point event finds it through
 * the execution id and goes out as a message on the task's channel. Events without a registered
 * task are sent straight to the window named in their metadata. Completion, time-out, the sweep
 * and shutdown remove tasks through one method, so a timer goes together with its task. An
 * interval runs from construction on, and destroy has to be called to end it.
 */
import type { ShellPage } from "../../../shell/api/page.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { type BusEvent, createBusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";
import { toSendable } from "./sendable.ts";
import { SSEventType } from "./ss-event-type.ts";
import type { WindowLookup } from "./window-lookup.ts";

/** A request whose outcome a window is waiting for. */
export interface AsyncTaskRecord {
  id: string;
  correlationId: string;
  windowId: string;
  /** The window channel on which the completion is delivered. */
  channel: string;
  /** The request channel's name. */
  operation: string;
  /** Milliseconds; the router's default when absent. */
  timeout?: number;
  registeredAt: number;
  metadata: Record<string, unknown>;
}

export interface AsyncCompletionMessage {
  type: "ASYNC_COMPLETION";
  taskId: string;
  operation: string;
  correlationId: string;
  result?: unknown;
  error?: unknown;
  metadata: Record<string, unknown> & { completedAt: number; duration: number };
}

export interface AsyncCompletionStatus {
  pendingTasks: number;
  taskIds: string[];
  oldestTask?: { id: string; age: number };
}

interface CompletionData {
  result?: unknown;
  error?: unknown;
  metadata?: Record<string, unknown>;
}

const DEFAULT_TIMEOUT_MS = 5 * 60_000;
const SWEEP_INTERVAL_MS = 60_000;

/** After one of these the window expects nothing more; any other event of a task is progress. */
const COMPLETION_TYPES: ReadonlySet<string> = new Set([
  SSEventType.IPC_ASYNC_TASK_COMPLETED,
  SSEventType.IPC_ASYNC_TASK_FAILED,
  SSEventType.IPC_COMPLETED,
  SSEventType.IPC_OPERATION_ERROR,
  SSEventType.STREAM_COMPLETED,
  "STREAM_COMPLETED",
  "TOOL_EXECUTION_COMPLETED",
  "TOOL_EXECUTION_FAILED",
]);

const logger = OTelLoggerFactory.getLogger("kestrune.event-bus.async-completion-router");

/** Tells the window that asked for a task how it ended, or that it took too long. */
export class AsyncCompletionRouter implements EventRouter {
  readonly routerName = "AsyncCompletionRouter";

  readonly #windows: WindowLookup | undefined;
  readonly #defaultTimeoutMs: number;
  /**
   * Keyed by task id, which an event has to carry as the execution id in its metadata to be
   * matched.
   */
  readonly #tasks = new Map<string, { readonly task: AsyncTaskRecord; readonly timer: NodeJS.Timeout }>();
  readonly #sweepTimer: NodeJS.Timeout;

  constructor(windows?: WindowLookup, defaultTimeoutMs = DEFAULT_TIMEOUT_MS) {
    this.#windows = windows;
    this.#defaultTimeoutMs = defaultTimeoutMs;
    this.#sweepTimer = setInterval(() => this.#dropExpiredTasks(), SWEEP_INTERVAL_MS);
  }

  registerTask(task: AsyncTaskRecord): void {
    // Registering an id again replaces the earlier task. Its timer has to go first, or it would
    // fire later, report a failure and remove the new entry of the same id.
    this.unregisterTask(task.id);
    const timer = setTimeout(() => this.#timeOut(task), this.#timeoutOf(task));
    this.#tasks.set(task.id, { task, timer });
  }

  unregisterTask(taskId: string): void {
    // An unknown id does no harm: clearTimeout ignores undefined and delete finds nothing, so
    // callers need not check whether the task is still there.
    clearTimeout(this.#tasks.get(taskId)?.timer);
    this.#tasks.delete(taskId);
  }

  shouldRoute(event: BusEvent): boolean {
    return event.metadata?.routingMode === "point-to-point";
  }

  route(event: BusEvent): void {
    const { executionId, windowId, channel } = event.metadata ?? {};
    if (!executionId && !windowId) {
      logger.error("Point-to-point event missing required routing metadata", {
        type: event.type,
        executionId,
        windowId,
      });
      return;
    }
    // A registered task takes precedence over the event's own window id and channel: those stored
    // at registration decide where the message goes.
    const pending = executionId ? this.#tasks.get(executionId) : undefined;
    if (pending) {
      this.#complete(pending.task, event);
      // Progress leaves the task and its timer in place, so the time-out counts from registration
      // and is not extended by progress.
      if (COMPLETION_TYPES.has(event.type)) this.unregisterTask(pending.task.id);
    } else if (windowId) {
      // Without a channel, execution id "42" is answered on "task:42:complete"; with a window id
      // alone, the event type is the channel. Here the bare payload is sent, not an
      // ASYNC_COMPLETION message.
      const fallback = executionId ? `task:${executionId}:complete` : event.type;
      this.#findPage(String(windowId))?.send(channel ?? fallback, toSendable(event.data));
    }
  }

  getStatus(): AsyncCompletionStatus {
    const tasks = [...this.#tasks.values()].map(({ task }) => task);
    // Sorting makes a copy, so the task ids below keep the order of the map. Without tasks the
    // first element is undefined, and so is oldestTask.
    const oldest = tasks.toSorted((a, b) => a.registeredAt - b.registeredAt)[0];
    return {
      pendingTasks: tasks.length,
      taskIds: tasks.map(({ id }) => id),
      oldestTask: oldest && { id: oldest.id, age: Date.now() - oldest.registeredAt },
    };
  }

  /** Tells every window that still waits that its task timed out. */
  destroy(): void {
    clearInterval(this.#sweepTimer);
    for (const { task } of Array.from(this.#tasks.values())) this.#timeOut(task);
  }

  #timeoutOf(task: AsyncTaskRecord): number {
    return task.timeout ?? this.#defaultTimeoutMs;
  }

  /**
   * Hands the failure directly to #complete instead of publishing it, so subscribers of the bus do
   * not see it.
   */
  #timeOut(task: AsyncTaskRecord): void {
    const timeout = this.#timeoutOf(task);
    const failure = createBusEvent({
      type: SSEventType.IPC_ASYNC_TASK_FAILED,
      category: "ERROR",
      severity: "error",
      correlationId: task.correlationId,
      data: {
        taskId: task.id,
        error: new Error(`Task timed out after ${timeout}ms`),
        operation: task.operation,
        metadata: { timeout: true, duration: timeout },
      },
    });
    // createBusEvent sets a random id of its own, so the id derived from the task has to be put in
    // afterwards.
    this.#complete(task, { ...failure, id: `timeout-${task.id}` });
    this.unregisterTask(task.id);
  }

  // A task older than its time-out whose own timer has not fired yet: the machine slept.
  #dropExpiredTasks(): void {
    for (const { task } of Array.from(this.#tasks.values())) {
      if (Date.now() - task.registeredAt > this.#timeoutOf(task)) this.unregisterTask(task.id);
    }
  }

  #complete(task: AsyncTaskRecord, event: BusEvent): void {
    if (!this.#windows) return;
    const page = this.#findPage(task.windowId);
    if (!page) {
      // Nobody is left to be told, so the task goes even when the event was mere progress.
      this.unregisterTask(task.id);
      return;
    }
    const { result, error, metadata } = (event.data ?? {}) as CompletionData;
    // Read once, so that completedAt and duration agree. Both come last in the metadata and
    // replace what the event brought: for a time-out the window gets the measured age, not the
    // configured limit.
    const completedAt = Date.now();
    const message: AsyncCompletionMessage = {
      type: "ASYNC_COMPLETION",
      taskId: task.id,
      operation: task.operation,
      correlationId: task.correlationId,
      result,
      error,
      metadata: { ...task.metadata, ...metadata, completedAt, duration: completedAt - task.registeredAt },
    };
    page.send(task.channel, toSendable(message));
  }

  #findPage(windowId: string): ShellPage | undefined {
    const window = this.#windows?.getWindowById
      ? this.#windows.getWindowById(windowId)
      : this.#windows?.getWindow(windowId);
    // The window and its page are checked separately, because sending needs both to be alive.
    return window && !window.isDestroyed() && !window.page.isDestroyed() ? window.page : undefined;
  }
}
