import { z } from "zod";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationJobDb } from "../../augmentation/jobs/augmentation-job-db.ts";
import { connectJobDb } from "../../augmentation/jobs/connect-job-db.ts";
import { DatastoreSource } from "./datastore-source.ts";
import { type EmbeddingJobConfig, EmbeddingJobConfigSchema } from "./embedding-job-config.ts";
import { fillEmbeddingQueue, type QueueProgress } from "./fill-embedding-queue.ts";
import { ImportSource } from "./import-source.ts";

/** Short, so that the thread can do something else in between. */
const STEP_MS = 1000;

const ParamsSchema = z.object({
  config: EmbeddingJobConfigSchema,
  jobId: z.string(),
  jobDbPath: z.string(),
  progress: z.custom<QueueProgress>((value) => typeof value === "object" && value !== null),
});

export interface QueueStep {
  readonly progress: QueueProgress;
  /** Why the source can't be read any further. What is in the queue stays there. */
  readonly extractionError?: string;
}

/** Fills a part of an embedding job's queue, in a thread. Fails when the queue can't be written. */
export function extendEmbeddingQueue(_vault: unknown, params: unknown): QueueStep {
  const { config, jobId, jobDbPath, progress } = ParamsSchema.parse(params);
  const jobDb = connectJobDb(jobDbPath, jobId);
  const queue = new WatchedQueue(jobDb);
  try {
    const source = openSource(config);
    try {
      return { progress: fillEmbeddingQueue(config, source, queue, progress, performance.now() + STEP_MS) };
    } finally {
      source.close();
    }
  } catch (error) {
    // Part of a datastore must not pass for the whole.
    if (queue.failed || config.wholeDatastore !== undefined) throw error;
    return { progress, extractionError: messageOf(error) };
  } finally {
    jobDb.close();
  }
}

class WatchedQueue {
  failed = false;
  readonly #jobDb: AugmentationJobDb;

  constructor(jobDb: AugmentationJobDb) {
    this.#jobDb = jobDb;
  }

  insertTasks(tasks: Parameters<AugmentationJobDb["insertTasks"]>[0]): void {
    this.failed = true;
    this.#jobDb.insertTasks(tasks);
    this.failed = false;
  }
}

function openSource({ tempDbPath, vaultDbPath, wholeDatastore, onlyRemovals }: EmbeddingJobConfig) {
  return wholeDatastore === undefined
    ? new ImportSource(tempDbPath!, onlyRemovals)
    : new DatastoreSource(vaultDbPath, wholeDatastore, onlyRemovals);
}
