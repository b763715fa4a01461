import type { ExecutionContextState } from "../../database/context/execution-context-state.ts";

/** What a worker learns of the acting context. Dispatches of the system itself carry little more than the actor. */
export type WorkerExecutionContext = Pick<ExecutionContextState, "actorId"> & Partial<ExecutionContextState>;

export interface WorkerPayloadMetadata {
  readonly correlationId?: string;
  readonly priority?: "high" | "normal";
  /** Milliseconds. */
  readonly timeout?: number;
  readonly [field: string]: unknown;
}

/** One task for a worker thread. It is copied to the thread whole, so it holds plain data only. */
export interface WorkerPoolPayload<Data = unknown> {
  /** Unique among the tasks that a pool is working on. */
  readonly taskId: string;
  readonly poolType: string;
  readonly executionContext: WorkerExecutionContext;
  readonly data: Data;
  readonly metadata?: WorkerPayloadMetadata;
}
