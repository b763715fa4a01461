/*
 * Builds the payloads that the worker pools take and, on request, checks ones of unknown shape.
 * The builders differ in the id's prefix and in where context and metadata come from, and all end
 * in createPayload, which draws the id. The check stands apart from them and reports a single
 * fault, the first one in a fixed order.
 */
import { randomUUID } from "node:crypto";
import { isRecord } from "../../../../shared/values.ts";
import type { ExecutionContextState } from "../../database/context/execution-context-state.ts";
import type { WorkerExecutionContext, WorkerPayloadMetadata, WorkerPoolPayload } from "./worker-payload.ts";
import { createMockExecutionContext } from "./worker-payload-mock-context.ts";

export const WorkerPayloadFactory = {
  createForTest<Data>(
    poolType: string,
    data: Data,
    contextOverrides: Partial<ExecutionContextState> = {},
    metadata?: WorkerPayloadMetadata,
  ): WorkerPoolPayload<Data> {
    // Overrides replace whole top-level fields: an environment given here drops the mock's vaults
    // and paths unless it repeats them.
    const executionContext = { ...createMockExecutionContext(), ...contextOverrides };
    return createPayload("test", poolType, data, executionContext, metadata);
  },

  createWithContext<Data>(
    poolType: string,
    data: Data,
    executionContext: WorkerExecutionContext,
    metadata?: WorkerPayloadMetadata,
  ): WorkerPoolPayload<Data> {
    return createPayload("task", poolType, data, executionContext, metadata);
  },

  createWithCorrelation<Data>(
    poolType: string,
    data: Data,
    executionContext: WorkerExecutionContext,
    correlationId: string,
    additionalMetadata: WorkerPayloadMetadata = {},
  ): WorkerPoolPayload<Data> {
    // Spread last, so a correlationId among the additional metadata wins over the argument.
    return createPayload("task", poolType, data, executionContext, { correlationId, ...additionalMetadata });
  },

  /** Fails with what is wrong first. The builders and the pool don't ask: who wants the check calls it. */
  validate(payload: unknown): void {
    // Null and undefined become an empty object, so they fail with the taskId message instead of a
    // TypeError from the destructuring.
    const fault = firstFaultOf((payload ?? {}) as Record<string, unknown>);
    if (fault) throw new Error(fault);
  },
};

function createPayload<Data>(
  idPrefix: "task" | "test",
  poolType: string,
  data: Data,
  executionContext: WorkerExecutionContext,
  metadata?: WorkerPayloadMetadata,
): WorkerPoolPayload<Data> {
  const taskId = `${idPrefix}-${randomUUID()}`;
  // Without metadata the key is absent altogether, not present with undefined.
  return { taskId, poolType, executionContext, data, ...(metadata && { metadata }) };
}

function firstFaultOf(payload: Record<string, unknown>): string | undefined {
  const { taskId, poolType, executionContext: context, data } = payload;
  if (!isText(taskId)) return "Payload must have a valid taskId string";
  if (!isText(poolType)) return "Payload must have a valid poolType string";
  if (!isRecord(context)) return "Payload must have a valid executionContext object";
  // Stricter than WorkerExecutionContext, which demands the actorId alone: a sparse context that
  // the builders accept fails here.
  if (!context.id || !context.type || !context.actorId) {
    return "ExecutionContext must have id, type, and actorId";
  }
  if (!context.environment || !context.capabilities || !context.runtime) {
    return "ExecutionContext must have environment, capabilities, and runtime";
  }
  // Null, 0, false and an empty string count as data; undefined is the one value that doesn't.
  return data === undefined ? "Payload must have data field" : undefined;
}

function isText(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}
