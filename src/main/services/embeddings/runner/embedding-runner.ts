import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import { rehydrateServiceError } from "../../../core/errors/recovery/rehydrate-service-error.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { RunTaskOptions, WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { dispatchUtility } from "../../../database/worker/dispatch-utility.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationJob } from "../../augmentation/jobs/augmentation-job.ts";
import type { AugmentationTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import type {
  AugmentationJobContext,
  AugmentationRunner,
  AugmentationTaskResult,
  JobLoopOutcome,
} from "../../augmentation/jobs/augmentation-runner.ts";
import type { EmbedRecordsTask, EmbedTaskData, EmbedTaskResult } from "../embed-task.ts";
import type { LocalEmbedPersistResult, LocalEmbedPersistTask } from "../local-embed-task.ts";
import type { TroubleMemory } from "../operation/embedding-trouble.ts";
import type { GeminiAllowances } from "../providers/gemini-allowance.ts";
import { requireEmbeddingApiKey } from "../query/require-embedding-api-key.ts";
import type { EmbeddingSecretAccess } from "../query/resolve-embedding-api-key.ts";
import { type EmbeddingJobConfig, EmbeddingJobConfigSchema } from "./embedding-job-config.ts";
import type { EmbeddingTaskPayload } from "./embedding-task-payload.ts";
import { EMPTY_QUEUE } from "./fill-embedding-queue.ts";

export interface EmbeddingRunnerServices {
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly secrets: EmbeddingSecretAccess;
  readonly allowances: GeminiAllowances;
  /** Whether the user still wants texts to be embedded with this model. Nothing is sent to any other. */
  readonly isWanted: (modelKey: string) => Promise<boolean>;
  /** Those of a job's texts that services on the internet may still read. */
  readonly selectSendable?: (
    job: AugmentationJob,
    texts: EmbeddingTaskPayload["records"],
  ) => EmbeddingTaskPayload["records"];
  /** Remembers for the user what is in the way. */
  readonly trouble?: Pick<TroubleMemory, "note" | "forget">;
  /** After each run of a job. */
  readonly onFinalized?: (context: AugmentationJobContext, outcome: JobLoopOutcome) => unknown;
}

type Counts = Pick<EmbedTaskResult | LocalEmbedPersistResult, "embedded" | "deleted" | "failed">;
type WorkerAnswer = Counts &
  Pick<EmbedTaskResult, "durationMs" | "sent" | "unsent" | "refusal" | "serializedError">;

const SYSTEM = { actorId: "system" };
/** How long a job waits when something is in the way that has nothing to do with its texts. */
const WAIT_MS = 60_000;
/** Of a model on this computer, whatever it was to read. */
const MODEL_FAILURE = /^LOCAL_LLAMA_(INVALID_MODEL|LOAD_ERROR)/;

/** Embeds what imports bring, and takes what they remove out of the vector store. Workers do both. */
export class EmbeddingRunner implements AugmentationRunner {
  readonly augmentationType = "embedding";
  readonly #services: EmbeddingRunnerServices;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.augmentation.embedding-runner");

  constructor(services: EmbeddingRunnerServices) {
    this.#services = services;
  }

  /** A thread copies all texts, step by step. */
  async populateTaskQueue(context: AugmentationJobContext, sourceConfig: unknown): Promise<void> {
    const config = EmbeddingJobConfigSchema.parse(sourceConfig);
    const { provider, modelKey } = config;
    const { taskCount, recordCount, deleteCount } = await this.#fillQueue(context, config);
    const counts = { taskCount, recordCount, deleteCount };
    this.#logger.info("Task queue populated", { jobId: context.jobId, ...counts, provider, modelKey });
  }

  async executeTask(
    context: AugmentationJobContext,
    task: AugmentationTask,
  ): Promise<AugmentationTaskResult> {
    const payload = this.#withholdClosed(context, JSON.parse(task.payloadJson));
    if (payload.clearDatastore) return this.#clearDatastore(context, task, payload);
    const { trouble } = this.#services;
    try {
      const result = await (payload.provider === "local-llama"
        ? this.#embedLocally(context, task, payload)
        : this.#embedInCloud(context, task, payload));
      if (result.status === "completed" && payload.records.length > 0) trouble?.forget();
      return result;
    } catch (error) {
      const isObstacle =
        !context.abortController.signal.aborted && (await this.#services.isWanted(payload.modelKey));
      if (isObstacle) trouble?.note(error);
      throw error;
    }
  }

  async finalize(context: AugmentationJobContext, outcome: JobLoopOutcome): Promise<void> {
    this.#logger.info("Embedding job finalized", { jobId: context.jobId, outcome });
    await this.#services.onFinalized?.(context, outcome);
  }

  /** The job may have waited for weeks, and the user has closed or deleted since what a text was derived from. */
  #withholdClosed(
    { jobId, registry }: AugmentationJobContext,
    payload: EmbeddingTaskPayload,
  ): EmbeddingTaskPayload {
    const { records, provider } = payload;
    const { selectSendable } = this.#services;
    if (!selectSendable || records.length === 0 || provider === "local-llama") return payload;
    const job = registry.getJob(jobId);
    return { ...payload, records: job ? selectSendable(job, records) : [] };
  }

  async #fillQueue(context: AugmentationJobContext, config: EmbeddingJobConfig) {
    const { jobId, jobDb, registry, abortController } = context;
    let progress = EMPTY_QUEUE;
    while (!progress.isComplete) {
      abortController.signal.throwIfAborted();
      const params = { config, jobId, jobDbPath: jobDb.path, progress };
      const { workerPool } = this.#services;
      const step = await dispatchUtility(
        workerPool,
        config.vaultDbPath,
        SYSTEM,
        "extendEmbeddingQueue",
        params,
      );
      progress = step!.progress;
      const error = step!.extractionError;
      if (error === undefined) continue;
      // Whoever cancels the job may delete what it reads.
      abortController.signal.throwIfAborted();
      this.#logger.error("Failed to extract from TempDB", { tempDbPath: config.tempDbPath, error });
      // So that the job doesn't pass for having embedded all of the import.
      await registry.setErrorSummary(jobId, `Failed to extract from TempDB: ${error}`);
      break;
    }
    return progress;
  }

  async #embedInCloud(
    context: AugmentationJobContext,
    task: AugmentationTask,
    payload: EmbeddingTaskPayload,
  ): Promise<AugmentationTaskResult> {
    const { records, deleteGuids, provider, model, dimensions, batchSize } = payload;
    const { modelKey, semanticDbPath, vectorStore } = payload;
    if (records.length === 0) return conclude(context, await this.#deleteVectors(context, task, payload));
    let apiKey: string | undefined;
    try {
      await this.#checkWanted(payload);
      apiKey = await requireEmbeddingApiKey(payload.provider, this.#services.secrets);
    } catch (error) {
      // What was deleted goes at once, whatever the rest has to wait for.
      await this.#deleteVectors(context, task, payload).catch((failure) =>
        this.#logger.warn("Deleted texts keep their vectors until the rest is embedded", {
          jobId: context.jobId,
          error: messageOf(failure),
        }),
      );
      throw error;
    }
    const work: EmbedRecordsTask = {
      records,
      deleteGuids,
      semanticDbPath,
      provider,
      apiKey,
      model,
      dimensions,
      batchSize,
      modelKey,
      vectorStore,
    };
    const answer = await (provider === "gemini"
      ? this.#embedAtPace(context, task, { ...work, apiKey: apiKey! })
      : this.#run(context, task, "embed", work));
    return conclude(context, answer);
  }

  /** In as many steps as Google makes of it. */
  async #embedAtPace(
    context: AugmentationJobContext,
    task: AugmentationTask,
    work: EmbedRecordsTask & { readonly apiKey: string },
  ): Promise<WorkerAnswer | undefined> {
    const allowance = this.#services.allowances.of(work.apiKey);
    const totals = { embedded: 0, deleted: 0, failed: 0 };
    let textCount = work.records.length;
    while (true) {
      const answer = await allowance.send(textCount, (textLimit) =>
        this.#run(context, task, "embed", { ...work, textLimit }),
      );
      const { embedded = 0, deleted = 0, failed = 0, unsent = 0 } = answer ?? {};
      // Where nothing of a request can be kept, the next ones would fare no better.
      if (unsent > 0 && embedded === 0) return answer;
      totals.embedded += embedded;
      totals.deleted += deleted;
      totals.failed += failed;
      if (unsent === 0) return answer && { ...answer, ...totals };
      textCount = unsent;
    }
  }

  async #embedLocally(
    context: AugmentationJobContext,
    task: AugmentationTask,
    payload: EmbeddingTaskPayload,
  ): Promise<AugmentationTaskResult> {
    const { signal } = context.abortController;
    if (signal.aborted) return skip("job cancelled before local-llama dispatch");
    const { records, modelPath, modelKey, batchSize, semanticDbPath, vectorStore } = payload;
    // The model takes seconds to load, and may be gone.
    const removal = await this.#deleteVectors(context, task, payload);
    if (records.length === 0) return conclude(context, removal);
    if (!modelPath) return { status: "failed", errorMessage: "local-llama dispatch missing modelPath" };
    await this.#checkWanted(payload);
    const work: LocalEmbedPersistTask = {
      kind: "embed-and-persist",
      records,
      semanticDbPath,
      modelPath,
      modelKey,
      batchSize,
      vectorStore,
    };
    const answer = await this.#run(context, task, "localEmbed", work, { cancellationMode: "cooperative" });
    return conclude(context, answer && { ...answer, deleted: removal.deleted });
  }

  async #deleteVectors(
    context: AugmentationJobContext,
    task: AugmentationTask,
    payload: EmbeddingTaskPayload,
  ): Promise<WorkerAnswer> {
    const { deleteGuids, vaultDbPath, provider, model, dimensions, semanticDbPath, vectorStore } = payload;
    if (!deleteGuids && !vaultDbPath) return { embedded: 0, deleted: 0, failed: 0, durationMs: 0 };
    const work: EmbedRecordsTask = {
      records: [],
      deleteGuids,
      vaultDbPath,
      provider,
      model,
      dimensions,
      semanticDbPath,
      vectorStore,
    };
    return (await this.#run(context, task, "embed", work)) ?? {};
  }

  /** Only the embedded vector database can tell datastores apart. */
  async #clearDatastore(
    context: AugmentationJobContext,
    task: AugmentationTask,
    { provider, model, dimensions, vectorStore }: EmbeddingTaskPayload,
  ): Promise<AugmentationTaskResult> {
    if (vectorStore?.provider !== "lancedb" || !vectorStore.datastoreId) {
      return skip("the vector store can't tell datastores apart");
    }
    const data: EmbedTaskData = {
      provider,
      model,
      dimensions,
      vectorStore,
      records: [],
      deleteDatastoreId: vectorStore.datastoreId,
    };
    return conclude(context, await this.#run(context, task, "embed", data));
  }

  async #run(
    { jobId, executionContext, abortController }: AugmentationJobContext,
    { taskId }: AugmentationTask,
    poolType: "embed" | "localEmbed",
    data: EmbedTaskData | LocalEmbedPersistTask,
    options: RunTaskOptions = {},
  ): Promise<WorkerAnswer | undefined> {
    const snapshot = executionContext.getSnapshot();
    const payload = {
      ...WorkerPayloadFactory.createWithContext(poolType, data, snapshot),
      taskId: `${jobId}-task-${taskId}`,
    };
    const abortSignal = abortController.signal;
    const { workerPool } = this.#services;
    const running = workerPool.runTask<WorkerAnswer>(payload, { ...options, abortSignal });
    const { success, result, error } = await running.catch((refusal) => {
      // The pool is closing, or its model is switched off: the texts are not to blame.
      throw new RateLimitError(messageOf(refusal), WAIT_MS, poolType);
    });
    if (!success) throw new Error(`embedding worker failed: ${error?.message ?? "unknown worker error"}`);
    if (result?.serializedError) {
      const { message = "" } = result.serializedError;
      // Its file may be on a drive that was pulled out.
      if (MODEL_FAILURE.test(message)) throw new RateLimitError(message, WAIT_MS, poolType);
      throw rehydrateServiceError(result.serializedError);
    }
    return result;
  }

  async #checkWanted({ modelKey, provider }: EmbeddingTaskPayload): Promise<void> {
    if (await this.#services.isWanted(modelKey)) return;
    throw new RateLimitError(`Texts are not to be embedded with '${modelKey}' now`, WAIT_MS, provider);
  }
}

function conclude(
  { abortController }: AugmentationJobContext,
  answer: WorkerAnswer | undefined,
): AugmentationTaskResult {
  if (!answer) return { status: "failed", errorMessage: "Worker returned no result" };
  const { embedded = 0, deleted = 0, failed = 0, durationMs } = answer;
  // A stopped worker counts what it has not come to as failed. All of the task is done again when the job goes on.
  if (abortController.signal.aborted && failed > 0) return skip("job cancelled during local-llama dispatch");
  if (failed > 0 && embedded === 0) {
    return { status: "failed", errorMessage: `All ${failed} records failed to embed` };
  }
  return { status: "completed", resultJson: JSON.stringify({ embedded, deleted, failed, durationMs }) };
}

function skip(reason: string): AugmentationTaskResult {
  return { status: "skipped", reason };
}
