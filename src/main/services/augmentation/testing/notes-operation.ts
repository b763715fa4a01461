import Database from "better-sqlite3";
import type { AugmentationTask } from "../jobs/augmentation-job-db.ts";
import type {
  AugmentationJobContext,
  AugmentationRunner,
  AugmentationTaskResult,
} from "../jobs/augmentation-runner.ts";
import type {
  AugmentationHost,
  AugmentationOperation,
  JobSourceConfig,
  OperationGateResult,
  OperationRunResult,
} from "../operations/augmentation-operation.ts";
import type { ImportOperationCompleted } from "../operations/import-operation-completed.ts";

interface NotesSource extends JobSourceConfig {
  readonly tempDbPath: string;
}

/** Derives something from each note of an import: it only remembers which notes those were. */
export class NotesRunner implements AugmentationRunner<NotesSource> {
  readonly augmentationType = "embedding";
  readonly derived: string[] = [];
  /** Holds up what it is awaited in, or makes it fail. */
  beforeListing: (notes: readonly string[], signal: AbortSignal) => unknown = () => {};
  beforeNote: (note: string, signal: AbortSignal) => unknown = () => {};

  async populateTaskQueue(
    { jobDb, abortController }: AugmentationJobContext,
    { tempDbPath }: NotesSource,
  ): Promise<void> {
    const tempDb = new Database(tempDbPath, { readonly: true });
    const notes = tempDb.prepare<[], string>("SELECT source_uid FROM diff_result").pluck().all();
    tempDb.close();
    const [first, ...others] = notes.map((note, sequence) => ({
      taskId: note,
      sequence,
      payloadJson: JSON.stringify([note]),
    }));
    if (first) jobDb.insertTask(first);
    await this.beforeListing(notes, abortController.signal);
    jobDb.insertTasks(others);
  }

  async executeTask(
    { abortController }: AugmentationJobContext,
    { taskId }: AugmentationTask,
  ): Promise<AugmentationTaskResult> {
    await this.beforeNote(taskId, abortController.signal);
    this.derived.push(taskId);
    return { status: "completed" };
  }

  async finalize(): Promise<void> {}
}

export class NotesOperation implements AugmentationOperation {
  readonly name = "notes";
  readonly version = "1";
  readonly consumerName = "embedding";
  readonly requirements = {};
  readonly sourcePreference = "either";
  readonly #host: AugmentationHost;

  constructor(host: AugmentationHost) {
    this.#host = host;
  }

  async shouldRun({ vaultId, statistics }: ImportOperationCompleted): Promise<OperationGateResult> {
    if (this.#host.isSwitchInProgress(vaultId)) return { ok: false, reason: "switch-in-progress" };
    return statistics?.blocksAdded ? { ok: true } : { ok: false, reason: "no-blocks-changed" };
  }

  async execute(event: ImportOperationCompleted): Promise<OperationRunResult> {
    const { importId, vaultId, datastoreId: datastoreGuid, tempDbPath, reaugment } = event;
    const actor = JSON.stringify({ actorType: "user", actorId: "ada", vaultId });
    const source = { importId, datastoreGuid, tempDbPath, ...(reaugment && { reaugment }) };
    try {
      const jobId = await this.#host.createAndRunJob("embedding", source, actor);
      return jobId ? { status: "completed", jobId } : { status: "failed", reason: "registry-unbound" };
    } catch (cause) {
      return { status: "failed", reason: "preflight-failed", cause };
    }
  }
}
