/*
 * Declares what the worker pools exchange with the window: which events go out on which renderer
 * channel, and which requests are answered, some with a schema for their input. The subsystem
 * hands this configuration to its base class and registers a handler for each of the requests when
 * it initializes. POOL_CREATED and SERVICE_SHUTDOWN, which it publishes too, have no renderer
 * channel here.
 */
import { z } from "zod";
import {
  WorkerPoolEventType,
  WorkerPoolIpcChannel,
  WorkerPoolRendererChannel,
} from "../../../../shared/channels/worker-pool.ts";
import { isRecord } from "../../../../shared/values.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { WorkerExecutionContext, WorkerPayloadMetadata } from "./worker-payload.ts";

// The pool reads nothing of the context: each worker reads what it needs.
const WorkerPoolPayloadSchema = z.object({
  taskId: z.string().min(1),
  poolType: z.string().min(1),
  executionContext: z.custom<WorkerExecutionContext>(isRecord),
  data: z.unknown(),
  metadata: z.custom<WorkerPayloadMetadata>(isRecord).optional(),
});

/**
 * Puts the events of a task's life on one renderer channel. The priority is high unless given; the
 * queued event alone asks for medium.
 */
const taskEvent = (description: string, priority: "high" | "medium" = "high") => ({
  rendererChannel: WorkerPoolRendererChannel.TASK_UPDATE,
  priority,
  description,
});

/**
 * The schemas check the shape, not whether a pool or task exists: an unknown poolType passes and
 * fails later in getPoolStats or runTask, while an unknown taskId merely leads to an answer that
 * nothing was cancelled.
 */
export const workerPoolChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(WorkerPoolEventType.SERVICE_INITIALIZED, {
      rendererChannel: WorkerPoolRendererChannel.STATS_UPDATE,
      priority: "high",
      description: "Worker pool service initialized",
    })
    .withEventChannel(WorkerPoolEventType.TASK_QUEUED, taskEvent("Task queued in worker pool", "medium"))
    .withEventChannel(WorkerPoolEventType.TASK_STARTED, taskEvent("Task started execution"))
    .withEventChannel(WorkerPoolEventType.TASK_COMPLETED, taskEvent("Task completed successfully"))
    .withEventChannel(WorkerPoolEventType.TASK_FAILED, taskEvent("Task failed with error"))
    .withEventChannel(WorkerPoolEventType.TASK_CANCELLED, taskEvent("Task was cancelled"))
    .withDirectResponseChannel(WorkerPoolIpcChannel.GET_POOL_STATS, {
      description: "Get statistics for a specific worker pool",
      requestSchema: z.object({ poolType: z.string() }),
    })
    .withDirectResponseChannel(WorkerPoolIpcChannel.GET_ALL_STATS, {
      description: "Get statistics for all worker pools",
    })
    .withDirectResponseChannel(WorkerPoolIpcChannel.GET_GLOBAL_STATS, {
      description: "Get global worker pool statistics",
    })
    .withDirectResponseChannel(WorkerPoolIpcChannel.CANCEL_TASK, {
      description: "Cancel a running task",
      requestSchema: z.object({ taskId: z.string() }),
    })
    .withDirectResponseChannel(WorkerPoolIpcChannel.GET_ACTIVE_TASKS, {
      description: "Get list of active tasks",
    })
    .withDirectResponseChannel(WorkerPoolIpcChannel.RUN_TASK, {
      description: "Run a task on the appropriate worker pool",
      requestSchema: WorkerPoolPayloadSchema,
    }),
);
