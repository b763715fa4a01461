/*
 * Sends each task to a thread of its pool and turns what comes of it into a result, counters and
 * events. A task waits for a thread, then for a global permit, runs, gives both back and is
 * concluded. The map of active tasks ties the parts together: cancellation looks tasks up in it,
 * the statistics count it and shutdown waits for what it holds. Initialization has to come first,
 * as it creates the pools, except those of local models, which come with their first task.
 */
import { join } from "node:path";
import { WorkerPoolEventType, WorkerPoolIpcChannel } from "../../../../shared/channels/worker-pool.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { DIContainer } from "../container/di-container.ts";
import { ServiceTokens } from "../container/service-tokens.ts";
import type { CentralEventBus } from "../event-bus/central-event-bus.ts";
import type { NamedLogger } from "../logging/named-logger.ts";
import { getAppFacade } from "../platform/app-facade.ts";
import { ActiveTaskTracker } from "./active-task-tracker.ts";
import { AsyncSemaphore } from "./async-semaphore.ts";
import { closeWorkerPool } from "./close-worker-pool.ts";
import { type CooperativeCancelSignal, createCooperativeCancelSignal } from "./cooperative-cancel-signal.ts";
import { locateWorkerScript } from "./locate-worker-script.ts";
import { routeWorkerLogs } from "./route-worker-logs.ts";
import { withinTime } from "./within-time.ts";
import type { WorkerPoolPayload } from "./worker-payload.ts";
import { workerPoolChannelConfig } from "./worker-pool-channel-config.ts";
import {
  DEFAULT_POOL_CONFIGS,
  LOCAL_MODEL_POOLS,
  stopsByItself,
  type WorkerPoolConfig,
} from "./worker-pool-config.ts";
import type { WorkerPoolGlobalStats, WorkerPoolStats } from "./worker-pool-stats.ts";
import {
  describeTaskFailure,
  isLogRecord,
  normalizeWorkerResult,
  type TaskFailure,
} from "./worker-result.ts";
import { WorkerThreadPool } from "./worker-thread-pool.ts";

export interface WorkerPoolSubsystemOptions {
  readonly logger: NamedLogger;
  /** Tasks that may run at once, over all pools. */
  readonly globalMaxThreads?: number;
  /**
   * Shutdown then still cancels the tasks and waits for them, but closes no pool.
   */
  readonly ignoreWorkersOnShutdown?: boolean;
  /**
   * All default pools unless given. An empty list leaves none, and names without a default config
   * have no effect.
   */
  readonly enabledPoolTypes?: readonly string[];
  /**
   * Laid over the defaults field by field. It can change a default pool but not add a new one.
   */
  readonly poolConfigs?: Readonly<Record<string, Partial<WorkerPoolConfig>>>;
  /**
   * Folder of the worker scripts. Unless given, they are located from the application's folder.
   */
  readonly workerBasePath?: string;
}

export interface RunTaskOptions {
  /**
   * Aborting it does the same as cancelTask. If it is aborted beforehand, the task still takes its
   * turn and yields a result.
   */
  readonly abortSignal?: AbortSignal;
  /** Leaves it to the worker to stop, as pools with native code always do. */
  readonly cancellationMode?: "cooperative";
  /** Runs a local model although its feature is off: the user tries it before they switch it on. */
  readonly isTrial?: boolean;
}

export interface WorkerTaskResult<Result = unknown> {
  readonly taskId: string;
  readonly success: boolean;
  readonly result?: Result;
  /**
   * TASK_CANCELLED stands for a failure after a cancellation was requested, whatever error the
   * worker ended with.
   */
  readonly error?: TaskFailure & { readonly code: "TASK_CANCELLED" | "TASK_FAILED" };
  /**
   * The clock starts once the task has both thread and permit, so durationMs leaves out the time
   * in the queue.
   */
  readonly metrics: { readonly startTime: number; readonly endTime: number; readonly durationMs: number };
}

/**
 * Kept for each configured pool from construction on, even while a local model's pool doesn't
 * exist yet, so statistics can be asked for at any time.
 */
interface PoolCounters {
  completedTasks: number;
  failedTasks: number;
  totalDurationMs: number;
}

const DEFAULT_GLOBAL_MAX_THREADS = 6;
/**
 * How long shutdown waits for all cancelled tasks together before it goes on to the pools
 * regardless.
 */
const SETTLE_TIMEOUT_MS = 8_000;

/**
 * Runs heavy work on worker threads: one pool of threads for each kind of worker, and one limit for all of them. A
 * task takes up the limit only once its pool has a thread for it, so that a queue before a slow model holds up
 * nobody else.
 */
export class WorkerPoolSubsystem extends SubSystemBaseClass<typeof workerPoolChannelConfig> {
  readonly #logger: NamedLogger;
  readonly #semaphore: AsyncSemaphore;
  readonly #poolConfigs: ReadonlyMap<string, WorkerPoolConfig>;
  readonly #poolStats: ReadonlyMap<string, PoolCounters>;
  /**
   * The pools that exist now. Those of local models are missing until their first task, and
   * shutdown takes out each pool that it has closed.
   */
  readonly #pools = new Map<string, WorkerThreadPool>();
  /**
   * By task id, from the acceptance of a task until its conclusion, so tasks that still wait are
   * included.
   */
  readonly #activeTasks = new Map<string, ActiveTaskTracker>();
  readonly #ignoreWorkersOnShutdown: boolean;
  readonly #workerBasePath: string | undefined;
  /**
   * Nothing sets it back, so new tasks stay refused even after a shutdown that failed.
   */
  #poolShutdownInProgress = false;

  constructor(eventBus: CentralEventBus, options: WorkerPoolSubsystemOptions) {
    super(eventBus, { subsystemName: "worker-pool", channelConfig: workerPoolChannelConfig });
    this.#logger = options.logger;
    this.#semaphore = new AsyncSemaphore(options.globalMaxThreads ?? DEFAULT_GLOBAL_MAX_THREADS);
    this.#poolConfigs = effectiveConfigs(options);
    this.#poolStats = new Map(
      [...this.#poolConfigs.keys()].map((poolType) => [
        poolType,
        { completedTasks: 0, failedTasks: 0, totalDurationMs: 0 },
      ]),
    );
    this.#ignoreWorkersOnShutdown = options.ignoreWorkersOnShutdown ?? false;
    this.#workerBasePath = options.workerBasePath;
  }

  override async initialize(): Promise<void> {
    // Has to precede the loop, because #createPool insists on an initialized subsystem.
    await super.initialize();
    this.#logger.info("[WorkerPoolSubsystem] Initializing pools");
    for (const [poolType, config] of this.#poolConfigs) {
      if (LOCAL_MODEL_POOLS.has(poolType)) {
        this.#logger.debug(`[WorkerPoolSubsystem] Deferring lazy pool: ${poolType}`);
      } else {
        this.#createPool(poolType, config);
      }
    }
    // Registered after the loop, so a request can't come in before the pools that are created up
    // front.
    this.#answerRequests();
    const pools = [...this.#pools.keys()];
    // No task holds a permit yet, so the number of free ones is the whole limit.
    const globalMaxThreads = this.#semaphore.availablePermits();
    this.publish(WorkerPoolEventType.SERVICE_INITIALIZED, {
      poolCount: pools.length,
      globalMaxThreads,
      timestamp: Date.now(),
    });
    this.#logger.info("[WorkerPoolSubsystem] Initialized", { pools, globalMaxThreads });
  }

  /** A failure of the task is a result; it throws only when there is no pool that could take the task. */
  async runTask<Result = unknown>(
    payload: WorkerPoolPayload,
    { abortSignal, cancellationMode, isTrial = false }: RunTaskOptions = {},
  ): Promise<WorkerTaskResult<Result>> {
    // Nothing is awaited between this check and the entry in #activeTasks, so a task is either
    // refused or seen by the shutdown.
    if (this.#poolShutdownInProgress) {
      throw new Error(`Worker pool is shutting down; refusing new task ${payload.taskId}`);
    }
    // Creation is synchronous too: of two first tasks for a local model, the second already finds
    // the pool of the first.
    const pool = this.#pools.get(payload.poolType) ?? this.#ensureLazyPool(payload.poolType, isTrial);
    const isCooperative = cancellationMode === "cooperative" || stopsByItself(payload.poolType);
    const cancelSignal = isCooperative ? createCooperativeCancelSignal() : undefined;
    const task = new ActiveTaskTracker(payload, cancelSignal);
    this.#activeTasks.set(task.taskId, task);
    // A signal that is already aborted fires no further event, so this case is handled directly.
    if (abortSignal?.aborted) task.requestCancellation();
    else abortSignal?.addEventListener("abort", task.requestCancellation, { once: true });
    this.#publishTaskEvent(WorkerPoolEventType.TASK_QUEUED, task);

    // First the thread, then the permit. The other way round, six tasks for a model with one
    // thread would use up the default limit of 6, one running and five idle, and no other pool
    // could work. A task cancelled while it waits passes through here as well and gets its result
    // on the common path.
    await pool.acquireThread();
    await this.#semaphore.acquire();
    task.startTime = Date.now();
    const answer = this.#runOnThread(pool, task, withCancelSignal(payload, cancelSignal));
    // Published before the answer is awaited, so it precedes the event of the task's end even if
    // the run fails at once.
    this.#publishTaskEvent(WorkerPoolEventType.TASK_STARTED, task);
    const result = await this.#conclude(task, answer);

    abortSignal?.removeEventListener("abort", task.requestCancellation);
    // A later task with the same id may have taken over the entry, which must then stay for that
    // one.
    if (this.#activeTasks.get(task.taskId) === task) this.#activeTasks.delete(task.taskId);
    // Shutdown awaits this promise and then looks at which pools still have tasks, so the entry
    // has to be gone before.
    task.resolveCompletion();
    return result as WorkerTaskResult<Result>;
  }

  /**
   * True says that the cancellation was requested, not that the task has stopped: a cooperative
   * one may still finish with a result.
   */
  async cancelTask(taskId: string): Promise<boolean> {
    const task = this.#activeTasks.get(taskId);
    task?.requestCancellation();
    return task !== undefined;
  }

  /**
   * Throws for a type without a config. A local model's pool that hasn't been created yet is no
   * error and reports an empty queue.
   */
  getPoolStats(poolType: string): WorkerPoolStats {
    const config = this.#poolConfigs.get(poolType);
    const counters = this.#poolStats.get(poolType);
    if (!config || !counters) throw new Error(`Pool not found: ${poolType}`);
    const { completedTasks, failedTasks, totalDurationMs } = counters;
    return {
      poolType,
      activeThreads: this.#activeTasksOf(poolType).length,
      queuedTasks: this.#pools.get(poolType)?.waitingCount ?? 0,
      completedTasks,
      failedTasks,
      avgDurationMs: completedTasks > 0 ? totalDurationMs / completedTasks : 0,
      config,
    };
  }

  getAllPoolStats(): WorkerPoolStats[] {
    return [...this.#poolConfigs.keys()].map((poolType) => this.getPoolStats(poolType));
  }

  /**
   * The waitingCount joins both places where a task can wait. With two tasks before a busy pool
   * and one before the semaphore it is 3, while totalQueuedTasks is 2.
   */
  getGlobalStats(): WorkerPoolGlobalStats {
    const totalQueuedTasks = [...this.#pools.values()].reduce((sum, pool) => sum + pool.waitingCount, 0);
    return {
      availablePermits: this.#semaphore.availablePermits(),
      waitingCount: this.#semaphore.waitingCount() + totalQueuedTasks,
      totalActiveThreads: this.#activeTasks.size,
      totalQueuedTasks,
    };
  }

  override async shutdown(): Promise<void> {
    this.#logger.info("[WorkerPoolSubsystem] Shutting down");
    // Set before the first await, so that no task can join while the others settle.
    this.#poolShutdownInProgress = true;
    // Summed up before the tasks settle, so those that end during the shutdown are not in the
    // published totals.
    const counters = [...this.#poolStats.values()];
    const totalTasksCompleted = counters.reduce((sum, { completedTasks }) => sum + completedTasks, 0);
    const totalTasksFailed = counters.reduce((sum, { failedTasks }) => sum + failedTasks, 0);

    // Evaluated from left to right: the tasks get their time to settle before any pool is closed,
    // and the pools are closed even if that time ran out. Failures of both steps end up in one
    // error, after which neither the event nor the base class's shutdown follows.
    const failures = [...(await this.#settleActiveTasks()), ...(await this.#releasePools())];
    if (failures.length > 0) throw new Error(`Failed to shut down worker pools: ${failures.join("; ")}`);

    this.publish(WorkerPoolEventType.SERVICE_SHUTDOWN, {
      totalTasksCompleted,
      totalTasksFailed,
      timestamp: Date.now(),
    });
    await super.shutdown();
  }

  #answerRequests(): void {
    this.onIpcEvent(WorkerPoolIpcChannel.GET_POOL_STATS, ({ poolType }) => this.getPoolStats(poolType));
    this.onIpcEvent(WorkerPoolIpcChannel.GET_ALL_STATS, () => ({ pools: this.getAllPoolStats() }));
    this.onIpcEvent(WorkerPoolIpcChannel.GET_GLOBAL_STATS, () => this.getGlobalStats());
    this.onIpcEvent(WorkerPoolIpcChannel.CANCEL_TASK, async ({ taskId }) => ({
      cancelled: await this.cancelTask(taskId),
    }));
    this.onIpcEvent(WorkerPoolIpcChannel.GET_ACTIVE_TASKS, () => {
      const now = Date.now();
      const tasks = [...this.#activeTasks.values()].map(({ taskId, poolType, startTime }) => ({
        taskId,
        poolType,
        startTime,
        durationMs: now - startTime,
      }));
      return { tasks };
    });
    // A request can't bring RunTaskOptions along, so the window has no trial runs and cancels
    // through CANCEL_TASK.
    this.onIpcEvent(WorkerPoolIpcChannel.RUN_TASK, (payload) => this.runTask(payload));
  }

  #createPool(poolType: string, config: WorkerPoolConfig): WorkerThreadPool {
    this.ensureInitialized();
    const { workerPath, maxThreads } = config;
    this.#logger.debug(`[WorkerPoolSubsystem] Creating pool: ${poolType}`, { workerPath, maxThreads });
    const script = this.#workerBasePath
      ? join(this.#workerBasePath, workerPath)
      : locateWorkerScript(workerPath, applicationFolder());
    // Takes log records that a worker sends outside its answer, so they are kept even if the
    // thread is ended before it answers. Other messages are ignored.
    const pool = new WorkerThreadPool(script, config, (message) => {
      if (isLogRecord(message)) routeWorkerLogs(poolType, message.workerId, [message]);
    });
    this.#pools.set(poolType, pool);
    this.publish(WorkerPoolEventType.POOL_CREATED, { poolType, config, timestamp: Date.now() });
    return pool;
  }

  /**
   * Reached only while the pool doesn't exist; once it does, runTask finds it without another look
   * at the flag. A trial or a forced pool skips the flag, but still needs a config, which
   * enabledPoolTypes may have left out.
   */
  #ensureLazyPool(poolType: string, isTrial: boolean): WorkerThreadPool {
    const localModel = LOCAL_MODEL_POOLS.get(poolType);
    if (!localModel) throw new Error(`Pool not found: ${poolType}`);
    const isForced = isTrial || localModel.isForced?.();
    if (!isForced && !this.#isFeatureOn(poolType, localModel.featureFlag)) {
      throw new Error(`${poolType} pool dispatch rejected: ${localModel.featureFlag} flag is off`);
    }
    const config = this.#poolConfigs.get(poolType);
    if (!config) throw new Error(`Pool config not found for lazy type: ${poolType}`);
    return this.#createPool(poolType, config);
  }

  // The pool also serves where nobody keeps feature flags.
  #isFeatureOn(type: string, flag: string): boolean {
    // A missing flag cache and one that throws are treated alike: the feature counts as on.
    try {
      return DIContainer.getInstance().resolve(ServiceTokens.FlagCache).isEnabled(flag);
    } catch (error) {
      const { message: reason } = describeTaskFailure(error);
      this.#logger.debug("[WorkerPoolSubsystem] flag-cache unavailable; constructing lazy pool anyway", {
        type,
        reason,
      });
      return true;
    }
  }

  // The next task takes over the thread before this one's end is announced.
  #runOnThread(
    pool: WorkerThreadPool,
    task: ActiveTaskTracker,
    payload: WorkerPoolPayload,
  ): Promise<unknown> {
    // A cooperative task is run without an abort signal, which would end its thread; its
    // cancellation travels in the data instead. The finally gives permit and thread back after
    // success and failure alike, since a single omission would lower the limit for good.
    return pool.run(payload, task.isCooperative ? undefined : task.abortController.signal).finally(() => {
      this.#semaphore.release();
      pool.releaseThread();
    });
  }

  /**
   * Turns a rejected answer into a failed result, which is why runTask doesn't throw for it and
   * goes on to its cleanup.
   */
  async #conclude(task: ActiveTaskTracker, answer: Promise<unknown>): Promise<WorkerTaskResult> {
    const { taskId, poolType } = task;
    // Present for every pool that can exist, because pools and counters are made from the same
    // configs.
    const counters = this.#poolStats.get(poolType)!;
    try {
      const { result, logRecords } = normalizeWorkerResult(await answer);
      routeWorkerLogs(poolType, taskId, logRecords);
      const metrics = metricsSince(task.startTime);
      counters.completedTasks += 1;
      counters.totalDurationMs += metrics.durationMs;
      this.#publishTaskEvent(WorkerPoolEventType.TASK_COMPLETED, task, { durationMs: metrics.durationMs });
      return { taskId, success: true, result, metrics };
    } catch (failure) {
      const metrics = metricsSince(task.startTime);
      counters.failedTasks += 1;
      counters.totalDurationMs += metrics.durationMs;
      // Decided by whether a cancellation was requested, not by the kind of error. A cancelled
      // task that answers all the same has been counted as completed above.
      const code = task.isCancelled ? "TASK_CANCELLED" : "TASK_FAILED";
      const error = { code, ...describeTaskFailure(failure) } as const;
      // The two codes double as keys of the event types, so they have to be renamed together. The
      // event of a cancellation carries no error, while the result does.
      this.#publishTaskEvent(WorkerPoolEventType[code], task, {
        ...(code === "TASK_FAILED" && { error }),
        durationMs: metrics.durationMs,
      });
      return { taskId, success: false, error, metrics };
    }
  }

  #publishTaskEvent(eventName: string, task: ActiveTaskTracker, outcome?: Record<string, unknown>): void {
    const { taskId, poolType, correlationId } = task;
    this.publish(eventName, { taskId, poolType, ...outcome, correlationId, timestamp: Date.now() });
  }

  /** Gives what to report when tasks outlast their cancellation. */
  async #settleActiveTasks(): Promise<string[]> {
    // New tasks are refused by now, so this copy holds all that shutdown has to wait for.
    const tasks = [...this.#activeTasks.values()];
    for (const task of tasks) {
      task.requestCancellation();
      this.#logger.warn(
        task.isCooperative
          ? `[WorkerPoolSubsystem] Requested cooperative cancellation for ${task.taskId} during shutdown`
          : `[WorkerPoolSubsystem] Cancelled task ${task.taskId} during shutdown`,
      );
    }
    try {
      const allDone = Promise.all(tasks.map(({ completionPromise }) => completionPromise));
      await withinTime(SETTLE_TIMEOUT_MS, "Tasks outlasted their cancellation", allDone);
      return [];
    } catch {
      // Read again from the map, since tasks that ended in time have left it and only the ones
      // still at work should be named.
      const activeTaskIds = [...this.#activeTasks.keys()];
      this.#logger.warn("[WorkerPoolSubsystem] Timed out waiting for active tasks", {
        timeoutMs: SETTLE_TIMEOUT_MS,
        activeTaskIds,
      });
      return [`Timed out waiting for active worker tasks: ${activeTaskIds.join(", ")}`];
    }
  }

  /** Gives the failures of the pools that could not be closed. */
  async #releasePools(): Promise<string[]> {
    if (this.#ignoreWorkersOnShutdown) {
      this.#logger.info("[WorkerPoolSubsystem] Skipping pool destruction; workers left running");
      // No thread is ended here; the pools are merely forgotten, and not even that while a task is
      // active.
      if (this.#activeTasks.size === 0) this.#pools.clear();
      return [];
    }
    // All closings start at once. A pool that fails to close stays in the map, so another shutdown
    // would try it again.
    const closings = [...this.#pools].map(async ([poolType, pool]) => {
      await closeWorkerPool(poolType, pool, this.#activeTasksOf(poolType).length > 0, this.#logger);
      this.#pools.delete(poolType);
    });
    // Waits for every closing, so that one failure neither cuts the others short nor hides theirs.
    const outcomes = await Promise.allSettled(closings);
    return outcomes.flatMap((outcome) =>
      outcome.status === "rejected" ? [describeTaskFailure(outcome.reason).message] : [],
    );
  }

  #activeTasksOf(poolType: string): ActiveTaskTracker[] {
    return [...this.#activeTasks.values()].filter((task) => task.poolType === poolType);
  }
}

/**
 * Starts from the default pools and keeps what an override doesn't mention: utility with {
 * maxThreads: 1 } still has its own script and its idleTimeout of 2000.
 */
function effectiveConfigs(options: WorkerPoolSubsystemOptions): Map<string, WorkerPoolConfig> {
  const { enabledPoolTypes, poolConfigs = {} } = options;
  return new Map(
    Object.entries(DEFAULT_POOL_CONFIGS)
      .filter(([poolType]) => enabledPoolTypes?.includes(poolType) ?? true)
      .map(([poolType, config]) => [poolType, { ...config, ...poolConfigs[poolType] }]),
  );
}

/**
 * Falls back to the working directory where the app facade can't be had, so pools also start
 * outside the desktop application.
 */
function applicationFolder(): string {
  if (process.env.TEST_HARNESS === "true") return process.cwd();
  try {
    return getAppFacade().app.getAppPath();
  } catch {
    return process.cwd();
  }
}

/**
 * Puts the signal into the data, where the worker's task can find it. Null and primitive data
 * can't carry it and go out unchanged. The payload is copied, so the caller's object keeps its own
 * data.
 */
function withCancelSignal(
  payload: WorkerPoolPayload,
  cancelSignal?: CooperativeCancelSignal,
): WorkerPoolPayload {
  const { data } = payload;
  if (!cancelSignal || typeof data !== "object" || data === null) return payload;
  return { ...payload, data: { ...data, cancelSignal } };
}

/**
 * Reads the clock once, so that durationMs is exactly endTime minus startTime.
 */
function metricsSince(startTime: number): WorkerTaskResult["metrics"] {
  const endTime = Date.now();
  return { startTime, endTime, durationMs: endTime - startTime };
}
