import type { ResourceLimits } from "node:worker_threads";

export interface WorkerPoolConfig {
  /** Relative to the folder of the worker scripts. */
  readonly workerPath: string;
  readonly maxThreads: number;
  /** Tasks that share a thread, each at work while the others wait for something. One unless given. */
  readonly tasksPerThread?: number;
  /** Whether what a task began may go on after it, such as the loading of a model. */
  readonly worksBetweenTasks?: boolean;
  /** Threads that stay although they have nothing to do. */
  readonly minThreads?: number;
  /** Milliseconds after which an idle thread ends. */
  readonly idleTimeout?: number;
  readonly maxQueue?: number;
  readonly resourceLimits?: ResourceLimits;
}

// A model takes seconds to load, so its thread outlives the pauses of a conversation.
const LOCAL_MODEL = { maxThreads: 1, idleTimeout: 10 * 60_000, worksBetweenTasks: true };

export const DEFAULT_POOL_CONFIGS: Readonly<Record<string, WorkerPoolConfig>> = {
  // Its threads keep vault files open, which some systems can't delete until then.
  utility: { workerPath: "utility-worker.ts", maxThreads: 2, idleTimeout: 2000 },
  // A search finds a free thread beside the embedding jobs. Each thread remembers what a service still allows it, and
  // takes hardly any memory while it is idle, where a new one would have the next search wait for the vector store.
  embed: { workerPath: "embed-worker.ts", maxThreads: 4, idleTimeout: 30 * 60_000 },
  graph: { workerPath: "graph-worker.ts", maxThreads: 2 },
  // A search is answered between two texts of an embedding job.
  localEmbed: { workerPath: "local-embed-worker.ts", ...LOCAL_MODEL, tasksPerThread: 4 },
  localGemma: { workerPath: "local-gemma-worker.ts", ...LOCAL_MODEL },
  localUtility: { workerPath: "local-utility-worker.ts", ...LOCAL_MODEL },
};

interface LocalModelPool {
  readonly featureFlag: string;
  /** The task that makes the worker let go of its model. */
  readonly disposeTaskId: string;
  /** Switches the pool on whatever its flag says. */
  isForced?(): boolean;
}

/** Pools that come into being with their first task, and only while their feature is on. */
export const LOCAL_MODEL_POOLS: ReadonlyMap<string, LocalModelPool> = new Map([
  [
    "localEmbed",
    { featureFlag: "local-embedding-enabled", disposeTaskId: "local-embed-dispose-on-shutdown" },
  ],
  [
    "localGemma",
    {
      featureFlag: "local-gemma-enabled",
      disposeTaskId: "local-gemma-dispose-on-shutdown",
      isForced: () =>
        process.env.LOCAL_GEMMA_ENABLED === "true" || Boolean(process.env.LOCAL_GEMMA_MODEL_PATH?.trim()),
    },
  ],
  [
    "localUtility",
    { featureFlag: "local-gguf-utility-enabled", disposeTaskId: "local-utility-dispose-on-shutdown" },
  ],
]);

/**
 * Whether a pool's tasks are left to stop by themselves. Models and the vector database are native code: a thread that
 * ended in the middle of it would take the whole application with it.
 */
export function stopsByItself(poolType: string): boolean {
  return poolType === "embed" || LOCAL_MODEL_POOLS.has(poolType);
}
