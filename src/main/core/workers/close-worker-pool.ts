/*
 * Shuts one pool down in up to three steps: release a local model, close the pool, and destroy it
 * if closing failed and its threads may be killed. Each step has its own time limit, so 3 + 5 + 5
 * = 13 seconds bound the longest path. Failures on the way are logged, and only threads that may
 * remain make the whole call fail.
 */
import { DIContainer } from "../container/di-container.ts";
import { ServiceTokens } from "../container/service-tokens.ts";
import type { NamedLogger } from "../logging/named-logger.ts";
import { routeWorkerLogs } from "./route-worker-logs.ts";
import { withinTime } from "./within-time.ts";
import { LOCAL_MODEL_POOLS, stopsByItself } from "./worker-pool-config.ts";
import { describeTaskFailure, normalizeWorkerResult } from "./worker-result.ts";
import type { WorkerThreadPool } from "./worker-thread-pool.ts";

const CLOSE_TIMEOUT_MS = 5_000;
const DISPOSE_TIMEOUT_MS = 3_000;

/**
 * The dispose task belongs to no user's session, so it runs under a context made up for the
 * system.
 */
const SHUTDOWN_CONTEXT = {
  actorId: "system",
  actorType: "app",
  sessionId: "shutdown",
  vaultId: null,
  permissions: ["*"],
};

/**
 * Ends a pool's threads: gently, and by force when that takes too long and they run no native code. Fails when some stay.
 */
export async function closeWorkerPool(
  poolType: string,
  pool: WorkerThreadPool,
  hasActiveTasks: boolean,
  logger: NamedLogger,
): Promise<void> {
  try {
    const localModel = LOCAL_MODEL_POOLS.get(poolType);
    // Never throws: a model that can't be released must not keep the pool from being closed.
    if (localModel && !hasActiveTasks) await disposeModel(poolType, localModel.disposeTaskId, pool, logger);
    // Running out of time ends only the waiting. The close itself goes on, and `destroyPool` may
    // run while it does.
    await withinTime(CLOSE_TIMEOUT_MS, `Pool ${poolType} did not close in time`, pool.close());
    logger.debug(`[WorkerPoolSubsystem] Closed pool: ${poolType}`);
  } catch (error) {
    logger.error(`[WorkerPoolSubsystem] Error closing pool ${poolType}`, { error });
    // By force, the application would end with them before its databases are closed.
    if (stopsByItself(poolType)) throw error;
    await destroyPool(poolType, pool, logger);
  } finally {
    // Runs on every way out, including the rethrow above, so no status outlives the attempt to
    // close.
    if (poolType === "localEmbed") clearLocalModelStatus(logger);
  }
}

async function disposeModel(
  poolType: string,
  taskId: string,
  pool: WorkerThreadPool,
  logger: NamedLogger,
): Promise<void> {
  const payload = {
    taskId,
    poolType,
    executionContext: SHUTDOWN_CONTEXT,
    data: { kind: "dispose" },
    metadata: { correlationId: "shutdown" },
  };
  try {
    const answer = await withinTime(
      DISPOSE_TIMEOUT_MS,
      "The model was not released in time",
      pool.run(payload),
    );
    const { result, logRecords } = normalizeWorkerResult(answer);
    // This task's log records come back with its answer and would be lost if they weren't passed
    // on here.
    routeWorkerLogs(poolType, taskId, logRecords);
    // A dispose can succeed as a task and still list errors in its result. An empty result counts
    // as none.
    const { errors } = (result ?? {}) as { errors?: unknown };
    if (Array.isArray(errors) && errors.length > 0) {
      logger.warn(`[WorkerPoolSubsystem] ${poolType} dispose completed with errors`, { errors });
    }
  } catch (error) {
    logger.warn(`[WorkerPoolSubsystem] ${poolType} dispose task failed`, { error });
  }
}

async function destroyPool(poolType: string, pool: WorkerThreadPool, logger: NamedLogger): Promise<void> {
  try {
    await withinTime(CLOSE_TIMEOUT_MS, `Pool ${poolType} did not end in time`, pool.destroy());
    logger.warn("[WorkerPoolSubsystem] Destroyed pool after close failure", { poolType });
  } catch (error) {
    logger.error(`[WorkerPoolSubsystem] Error destroying pool ${poolType}`, { error });
    const { message } = describeTaskFailure(error);
    // Thrown on, unlike a failed dispose, because the caller has to learn that threads may still
    // be running.
    throw new Error(`Failed to close or destroy pool ${poolType}: ${message}`, { cause: error });
  }
}

/**
 * The status is only a snapshot, so failing to clear it, for instance because the store can't be
 * resolved, must not fail the shutdown.
 */
function clearLocalModelStatus(logger: NamedLogger): void {
  try {
    DIContainer.getInstance().resolve(ServiceTokens.LocalLlamaStatusStore).clear();
  } catch (error) {
    const { message: reason } = describeTaskFailure(error);
    logger.debug("[WorkerPoolSubsystem] Could not clear local-llama status snapshot", { reason });
  }
}
