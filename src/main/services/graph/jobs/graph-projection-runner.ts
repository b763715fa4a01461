/*
 * Fills the queue of a graph job, runs its tasks one at a time against the vault and, when all
 * went well, notes the datastore as projected. Each task passes from its stored JSON through
 * validation and the vault's commit gate to a worker, or to an executor in the calling thread if
 * there is no pool. Errors on that way come back as failed results instead of being thrown. The
 * contexts already swept are the only state that changes between tasks.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { dispatchUtility } from "../../../database/worker/dispatch-utility.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import {
  type AugmentationJobContext,
  type AugmentationRunner,
  type AugmentationTaskResult,
  JobLoopOutcome,
} from "../../augmentation/jobs/augmentation-runner.ts";
import type { VaultCommitGate } from "../../vault/write-gate/vault-commit-gate.ts";
import type { GraphSubsystem } from "../graph-subsystem.ts";
import { GraphProjectionExecutor } from "../projection/graph-projection-executor.ts";
import {
  GraphProjectionKind,
  type GraphProjectionPayload,
  type GraphProjectionResult,
  parseGraphProjectionPayload,
} from "../projection/graph-projection-payload.ts";
import type { GraphTaskData } from "../projection/run-graph-task.ts";
import { GraphJobSourceSchema } from "./graph-job-source.ts";
import { fillGraphQueue } from "./graph-queue.ts";
import type { ProjectedDatastores } from "./projected-datastores.ts";

export interface GraphProjectionRunnerParts {
  readonly connectionManager: Pick<ConnectionManager, "getConnection" | "getDatabasePath">;
  /**
   * A function and not the graph itself, as only the way without a worker pool needs it.
   */
  readonly getGraph: () => Pick<GraphSubsystem, "getIdentityResolver" | "metadataProjector">;
  /** Without it, everything is done in the calling thread. */
  readonly workerPool?: Pick<WorkerPoolSubsystem, "runTask">;
  readonly commitGate: Pick<VaultCommitGate, "acquire" | "release">;
  readonly projected: Pick<ProjectedDatastores, "remember">;
}

const SYSTEM = { actorId: "system" };
/**
 * Stands alone once a task has gone to the worker and gets " before dispatch" added while it still
 * waits at the gate, so the message tells how far the task came.
 */
const CANCELLED = "Graph worker task cancelled";

const logger = OTelLoggerFactory.getLogger("kestrune.graph.projection-runner");

/** Projects what an import has changed into the entity graph, task by task in a thread. */
export class GraphProjectionRunner implements AugmentationRunner {
  readonly augmentationType = "graph_projection";
  readonly #parts: GraphProjectionRunnerParts;
  /** Runs of jobs that have looked for what deletions left behind: that finds everything at once. */
  readonly #swept = new WeakSet<AugmentationJobContext>();

  constructor(parts: GraphProjectionRunnerParts) {
    this.#parts = parts;
  }

  async populateTaskQueue({ jobId, jobDb }: AugmentationJobContext, sourceConfig: unknown): Promise<void> {
    // An invalid configuration throws here, before any task is written, and the error goes to the
    // caller.
    const source = GraphJobSourceSchema.parse(sourceConfig);
    const { workerPool } = this.#parts;
    // The path goes along instead of the open jobDb because a connection can't be handed to
    // another thread; fillGraphQueue opens its own and closes it.
    const params = { source, jobId, jobDbPath: jobDb.path };
    const vaultDbPath = this.#findVaultDb(source.vaultId);
    const counts = workerPool
      ? await dispatchUtility(workerPool, vaultDbPath, SYSTEM, "fillGraphQueue", params)
      : fillGraphQueue({ db: this.#connect(source.vaultId) }, params);
    logger.info("Graph projection task queue populated", { jobId, consumer: source.consumerName, ...counts });
  }

  async executeTask(
    context: AugmentationJobContext,
    { taskId, payloadJson }: AugmentationTask,
  ): Promise<AugmentationTaskResult> {
    const { jobId } = context;
    const stored = JSON.parse(payloadJson);
    try {
      // Inside the try, so that a payload that can't be read fails this task alone and never gets
      // as far as the gate.
      const payload = parseGraphProjectionPayload(stored);
      const result = await this.#project(context, taskId, payload);
      return { status: "completed", resultJson: JSON.stringify(result) };
    } catch (error) {
      const errorMessage = messageOf(error);
      logger.error("Graph projection task failed", {
        jobId,
        taskId,
        kind: stored?.kind,
        error: errorMessage,
      });
      return { status: "failed", errorMessage };
    }
  }

  async finalize({ jobId, jobDb, registry }: AugmentationJobContext, outcome: JobLoopOutcome): Promise<void> {
    const hasFailed = outcome === JobLoopOutcome.FAILED || outcome === JobLoopOutcome.CANCELLED;
    const message = hasFailed
      ? "Graph projection finalized with non-success outcome"
      : "Graph projection finalized";
    logger.info(message, { jobId, outcome });
    const job = registry.getJob(jobId);
    // A single failed task is enough to leave the datastore unnoted, even if the loop itself
    // completed: with 49 tasks done and 1 failed, remember isn't called.
    if (!job || outcome !== JobLoopOutcome.COMPLETED || jobDb.getTaskCounts().failed > 0) return;
    await this.#parts.projected.remember(job.vaultId, job.datastoreGuid).catch((error) => {
      // The work is done all the same. The next start does it once more.
      logger.warn("A projected datastore could not be noted", { jobId, error: messageOf(error) });
    });
  }

  async #project(
    context: AugmentationJobContext,
    taskId: string,
    payload: GraphProjectionPayload,
  ): Promise<GraphProjectionResult> {
    // Only deletions can be skipped. Additions and modifications carry their own blocks, so each
    // of those tasks has to run.
    const isSweep = payload.kind === GraphProjectionKind.DELETED;
    // Asked before the gate is acquired, so that a task with nothing left to do doesn't wait for
    // whoever is writing.
    if (isSweep && this.#swept.has(context)) {
      return { kind: GraphProjectionKind.DELETED, retractedCount: 0, durationMs: 0 };
    }
    const { commitGate, workerPool } = this.#parts;
    const { signal } = context.abortController;
    // Otherwise an import that commits at the same time would fail, or the task.
    await commitGate.acquire(payload.vaultId, "auto", signal).catch(() => {
      throw new Error(`${CANCELLED} before dispatch`);
    });
    // The try starts only when the gate is held. If acquiring were inside, a refused attempt would
    // release a hold that this task never had.
    try {
      // Awaited here instead of returned as a promise, since otherwise the finally block would
      // open the gate while the worker is still writing.
      const result = workerPool
        ? await this.#executeWithWorker(workerPool, context, taskId, payload)
        : this.#executeInProcess(payload);
      // Noted only after success: if the first sweep throws, the next deletion task of the same
      // run does the search again.
      if (isSweep) this.#swept.add(context);
      return result;
    } finally {
      commitGate.release(payload.vaultId);
    }
  }

  async #executeWithWorker(
    workerPool: Pick<WorkerPoolSubsystem, "runTask">,
    { jobId, executionContext, abortController: { signal } }: AugmentationJobContext,
    taskId: string,
    payload: GraphProjectionPayload,
  ): Promise<GraphProjectionResult> {
    // The worker gets the path of the database, not a connection, and opens the vault by itself.
    const data: GraphTaskData = { vaultDbPath: this.#findVaultDb(payload.vaultId), payload };
    const metadata = { correlationId: jobId, priority: "normal" } as const;
    // The taskId comes after the spread so that it wins over one set by the factory. Task "b" of
    // job "a" is known to the pool as "a-task-b".
    const order = {
      ...WorkerPayloadFactory.createWithContext("graph", data, executionContext.getSnapshot(), metadata),
      taskId: `${jobId}-task-${taskId}`,
    };
    const { success, result, error } = await workerPool.runTask<GraphProjectionResult>(order, {
      abortSignal: signal,
    });
    // Looked at before success, so a result that arrives after the abort is dropped and the task
    // counts as cancelled.
    if (signal.aborted || error?.code === "TASK_CANCELLED") throw new Error(CANCELLED);
    if (!success) throw new Error(error?.message ?? "Graph worker task failed");
    // A success without a result is a failure too, since executeTask would otherwise store nothing
    // as the outcome of a completed task.
    if (!result) throw new Error("Graph worker returned no result");
    return result;
  }

  /**
   * Runs to its end without yielding, so the calling thread is blocked for the whole chunk of
   * blocks. The caller already holds the commit gate.
   */
  #executeInProcess(payload: GraphProjectionPayload): GraphProjectionResult {
    const graph = this.#parts.getGraph();
    // This also makes sure that the vault has the graph's tables.
    const resolver = graph.getIdentityResolver(payload.vaultId);
    const vault = this.#connect(payload.vaultId);
    return new GraphProjectionExecutor(vault, graph.metadataProjector, resolver, logger).execute(payload);
  }

  #connect(vaultId: string): QueryConnection {
    return this.#parts.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }

  #findVaultDb(vaultId: string): string {
    return this.#parts.connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks);
  }
}
