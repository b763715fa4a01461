import type { WorkerPoolPayload } from "../../../../core/workers/worker-payload.ts";
import type { CollectionTaskData, EmbedTaskResult } from "../../../embeddings/embed-task.ts";

export interface StoredVector {
  readonly blockId: string;
  /** Vectors of older collections lack it. */
  readonly datastoreId?: string;
}

/** Does the tasks of the "embed" workers on a small collection in memory. */
export class VectorWorkers {
  vectors: StoredVector[];
  isBroken = false;

  constructor(vectors: StoredVector[]) {
    this.vectors = vectors;
  }

  async runTask({ data }: WorkerPoolPayload<CollectionTaskData>) {
    if (this.isBroken) return { success: false, error: { code: "TASK_FAILED", message: "Out of memory" } };
    return { success: true, result: this.#answer(data) };
  }

  #answer(task: CollectionTaskData): EmbedTaskResult {
    if ("deleteGuids" in task) {
      return { deleted: this.delete(({ blockId }) => task.deleteGuids.includes(blockId)) };
    }
    const namesDatastores = this.vectors.every(({ datastoreId }) => datastoreId !== undefined);
    if ("listDatastoreIds" in task) {
      const datastoreIds = [...new Set(this.vectors.flatMap(({ datastoreId }) => datastoreId ?? []))];
      return { datastoreEnumerationSupported: namesDatastores, datastoreIds };
    }
    if (!("deleteDatastoreId" in task) || !namesDatastores) return { datastorePredicateSupported: false };
    const deleted = this.delete(({ datastoreId }) => datastoreId === task.deleteDatastoreId);
    return { datastorePredicateSupported: true, deleted };
  }

  delete(isDoomed: (vector: StoredVector) => boolean): number {
    const before = this.vectors.length;
    this.vectors = this.vectors.filter((vector) => !isDoomed(vector));
    return before - this.vectors.length;
  }
}
