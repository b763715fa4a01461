import { createHash, randomUUID } from "node:crypto";
import { parseRecord } from "../../../../../shared/values.ts";
import { Pages } from "../../../libs/pages.ts";
import type { AugmentationJobDb, NewTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import type { SemanticTextRecord } from "../../vectors/workers/semantic-vector-record.ts";
import { composeEmbeddingText } from "./compose-embedding-text.ts";
import type { EmbeddingJobConfig } from "./embedding-job-config.ts";
import type { EmbeddingSource, SourceBlock } from "./embedding-source.ts";
import type { EmbeddingTaskPayload } from "./embedding-task-payload.ts";
import { bodyTextOf, type HierarchyContext } from "./embedding-text-context.ts";
import { HierarchyReader } from "./hierarchy-reader.ts";

/** How far a job's queue is filled, and all that is needed to go on. */
export interface QueueProgress {
  readonly isComplete: boolean;
  readonly taskCount: number;
  readonly recordCount: number;
  readonly deleteCount: number;
  /** The last deletions, which the next task takes along. */
  readonly deleteGuids: readonly string[];
  /** Nothing until all deletions are read. */
  readonly position?: string | undefined;
}

export const EMPTY_QUEUE: QueueProgress = {
  isComplete: false,
  taskCount: 0,
  recordCount: 0,
  deleteCount: 0,
  deleteGuids: [],
};

/** So many tasks are written at once. */
const TASK_FLUSH_COUNT = 20;
/** The vectors of former texts go before anything is read. */
const PREPARATION = -1;
/** More would make a statement that takes the vector store minutes. */
const DELETIONS_PER_TASK = 1000;

type JobQueue = Pick<AugmentationJobDb, "insertTasks">;

export function collectionKeyOf({ defaults }: Pick<EmbeddingJobConfig, "defaults">): string {
  return `blocks.text.${defaults.dimensions}`;
}

/** Makes tasks of a source until it is at its end, or the time is up. Whatever it has made by then is in the queue. */
export function fillEmbeddingQueue(
  config: EmbeddingJobConfig,
  source: EmbeddingSource,
  queue: JobQueue,
  progress: QueueProgress,
  deadline: number,
): QueueProgress {
  return new QueueFiller(config, source, queue, progress).fill(deadline);
}

class QueueFiller {
  readonly #config: EmbeddingJobConfig;
  readonly #source: EmbeddingSource;
  readonly #queue: JobQueue;
  readonly #hierarchy: HierarchyReader;
  readonly #collectionKey: string;
  readonly #tasks = new Pages<NewTask>(TASK_FLUSH_COUNT);
  readonly #records: Pages<SemanticTextRecord>;
  #deleteGuids: string[];
  #position: string | undefined;
  #taskCount: number;
  #recordCount: number;
  #deleteCount: number;

  constructor(config: EmbeddingJobConfig, source: EmbeddingSource, queue: JobQueue, progress: QueueProgress) {
    this.#config = config;
    this.#source = source;
    this.#queue = queue;
    this.#hierarchy = new HierarchyReader((sourceUid) => source.findBlock(sourceUid));
    this.#collectionKey = collectionKeyOf(config);
    this.#records = new Pages(config.defaults.batchSize);
    this.#deleteGuids = [...progress.deleteGuids];
    this.#position = progress.position;
    this.#taskCount = progress.taskCount;
    this.#recordCount = progress.recordCount;
    this.#deleteCount = progress.deleteCount;
  }

  fill(deadline: number): QueueProgress {
    if (this.#position === undefined) this.#addRemovals();
    let position = this.#position;
    for (const block of this.#source.blocksAfter(position)) {
      const records = this.#records.add(this.#toRecord(block));
      const hasFlushed = records && this.#closeTask(records);
      if (records) this.#position = position;
      if (hasFlushed && performance.now() >= deadline) return this.#end(false);
      position = block.position;
    }
    const records = this.#records.end();
    if (records.length > 0) this.#closeTask(records);
    this.#addDeletions(this.#source.formerNames());
    if (this.#deleteGuids.length > 0) this.#closeTask();
    return this.#end(true);
  }

  #addRemovals(): void {
    const { vaultDbPath, onlyRemovals } = this.#config;
    if (this.#source.isWhole) {
      this.#addTask({ records: [], ...(onlyRemovals ? { clearDatastore: true } : { vaultDbPath }) });
    }
    this.#addDeletions(this.#config.deleteGuids);
    this.#addDeletions(this.#source.removedBlocks());
  }

  #addDeletions(sourceUids: Iterable<string>): void {
    for (const sourceUid of sourceUids) {
      if (this.#deleteGuids.length === DELETIONS_PER_TASK) this.#closeTask();
      this.#deleteGuids.push(sourceUid);
      this.#deleteCount += 1;
    }
  }

  #toRecord(block: SourceBlock): SemanticTextRecord {
    const { datasourceName } = this.#config;
    const blockMeta = parseRecord(block.metadata) ?? {};
    const hierarchy = this.#hierarchy.readHierarchyContext(block.id_path);
    const { previous_uid: previousUid } = block;
    const twinUid = this.#findTwin(block, hierarchy);
    return {
      itemGuid: itemGuidOf(block.source_uid, this.#collectionKey),
      canonicalGuid: block.source_uid,
      canonicalTable: "blocks",
      collectionKey: this.#collectionKey,
      representation: "composed",
      contentText: composeEmbeddingText({ block, blockMeta, ...hierarchy, datasourceName }),
      ...(previousUid && { earlierItemGuid: itemGuidOf(previousUid, this.#collectionKey) }),
      ...(twinUid && { twinItemGuid: itemGuidOf(twinUid, this.#collectionKey) }),
    };
  }

  /** A message repeats the first line of what is said in it. Often that is all of it. */
  #findTwin(block: SourceBlock, { idPathAncestors: [whole] }: HierarchyContext): string | undefined {
    const text = bodyTextOf(block);
    if (whole && bodyTextOf(whole) === text) return whole.source_uid;
    return this.#source.findRepetition(block.source_uid, text);
  }

  #closeTask(records: readonly SemanticTextRecord[] = []): boolean {
    const deleteGuids = this.#deleteGuids;
    this.#recordCount += records.length;
    this.#deleteGuids = [];
    return this.#addTask({ records, ...(deleteGuids.length > 0 && { deleteGuids }) });
  }

  /** Answers whether the tasks before it were written. */
  #addTask(
    work: Pick<EmbeddingTaskPayload, "records" | "deleteGuids" | "clearDatastore" | "vaultDbPath">,
  ): boolean {
    const { provider, modelKey, modelPath, consumerName, defaults, semanticDbPath, vectorStore } =
      this.#config;
    const { model, dimensions, batchSize } = defaults;
    const payload: EmbeddingTaskPayload = {
      ...work,
      provider,
      modelKey,
      modelPath,
      consumerName,
      model,
      dimensions,
      batchSize,
      semanticDbPath,
      vectorStore,
    };
    const tasks = this.#tasks.add({
      taskId: randomUUID(),
      sequence: work.vaultDbPath ? PREPARATION : this.#taskCount,
      payloadJson: JSON.stringify(payload),
    });
    this.#taskCount += 1;
    if (tasks) this.#queue.insertTasks(tasks);
    return tasks !== undefined;
  }

  #end(isComplete: boolean): QueueProgress {
    this.#queue.insertTasks(this.#tasks.end());
    return {
      isComplete,
      taskCount: this.#taskCount,
      recordCount: this.#recordCount,
      deleteCount: this.#deleteCount,
      deleteGuids: this.#deleteGuids,
      position: this.#position,
    };
  }
}

/** The same for the same block, so that its next text takes the place of the last. */
export function itemGuidOf(sourceUid: string, collectionKey: string): string {
  return createHash("sha256").update(`${collectionKey}\n${sourceUid}`).digest("hex").slice(0, 32);
}
