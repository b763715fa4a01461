import { z } from "zod";
import { SchedulerEventType, SchedulerIpcChannel } from "../../../../shared/channels/scheduler.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelPriority } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";
import { ScheduledTaskConfigSchema } from "./scheduled-task-config.ts";

export const TaskExecutionRecordSchema = z.object({
  taskId: z.string(),
  success: z.boolean(),
  executedAt: z.date(),
  durationMs: z.int(),
  error: z.string().optional(),
  errorDetails: z.record(z.string(), z.unknown()).optional(),
});

export type TaskExecutionRecord = z.infer<typeof TaskExecutionRecordSchema>;

export const TaskRequestSchema = z.object({ taskId: z.string() });
export const TaskResponseSchema = z.object({ task: ScheduledTaskConfigSchema.optional() });
export const TaskListResponseSchema = z.object({ tasks: z.array(ScheduledTaskConfigSchema) });
export const TriggerResponseSchema = z.object({ success: z.boolean(), executionId: z.string() });
const SuccessResponseSchema = z.object({ success: z.boolean() });

const ScheduleUpdatesSchema = z.object({
  cronExpression: z.string().optional(),
  timezone: z.string().optional(),
  name: z.string().optional(),
});

export type ScheduleUpdates = z.infer<typeof ScheduleUpdatesSchema>;

const taskEvent = (event: string, priority: ChannelPriority, description: string) =>
  [event, { rendererChannel: event, priority, description }] as const;

export const schedulerChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(SchedulerEventType.SERVICE_INITIALIZED, {
      priority: "low",
      description: "Scheduler service initialized",
    })
    .withEventChannel(SchedulerEventType.SERVICE_ERROR, {
      priority: "high",
      description: "Scheduler service error occurred",
    })
    .withEventChannel(...taskEvent(SchedulerEventType.TASK_REGISTERED, "medium", "Scheduled task registered"))
    .withEventChannel(
      ...taskEvent(SchedulerEventType.TASK_UNREGISTERED, "medium", "Scheduled task unregistered"),
    )
    .withEventChannel(...taskEvent(SchedulerEventType.TASK_ENABLED, "medium", "Scheduled task enabled"))
    .withEventChannel(...taskEvent(SchedulerEventType.TASK_DISABLED, "medium", "Scheduled task disabled"))
    .withEventChannel(
      ...taskEvent(SchedulerEventType.TASK_AWAITS_KEYS, "medium", "Scheduled task waits for locked keys"),
    )
    .withEventChannel(
      ...taskEvent(SchedulerEventType.TASK_STARTED, "low", "Scheduled task started execution"),
    )
    .withEventChannel(
      ...taskEvent(SchedulerEventType.TASK_COMPLETED, "low", "Scheduled task completed successfully"),
    )
    .withEventChannel(
      ...taskEvent(SchedulerEventType.TASK_FAILED, "medium", "Scheduled task execution failed"),
    )
    .withDirectResponseChannel(SchedulerIpcChannel.GET_ALL_TASKS, {
      description: "Get all scheduled tasks",
      /** Those that are due, and wait for the user to unlock their keys, are also named by their ids. */
      responseSchema: TaskListResponseSchema.extend({ awaitingKeys: z.array(z.string()) }),
    })
    .withDirectResponseChannel(SchedulerIpcChannel.GET_TASK, {
      description: "Get single scheduled task",
      requestSchema: TaskRequestSchema,
      responseSchema: TaskResponseSchema,
    })
    .withDirectResponseChannel(SchedulerIpcChannel.GET_TASK_HISTORY, {
      description: "Get task execution history",
      requestSchema: TaskRequestSchema.extend({ limit: z.int().positive().optional() }),
      responseSchema: z.object({ history: z.array(TaskExecutionRecordSchema) }),
    })
    .withDirectResponseChannel(SchedulerIpcChannel.ENABLE_TASK, {
      description: "Enable a scheduled task",
      requestSchema: TaskRequestSchema,
      responseSchema: SuccessResponseSchema,
    })
    .withDirectResponseChannel(SchedulerIpcChannel.DISABLE_TASK, {
      description: "Disable a scheduled task",
      requestSchema: TaskRequestSchema,
      responseSchema: SuccessResponseSchema,
    })
    .withDirectResponseChannel(SchedulerIpcChannel.TRIGGER_TASK_NOW, {
      description: "Manually trigger a task to run immediately",
      requestSchema: TaskRequestSchema,
      responseSchema: TriggerResponseSchema,
    })
    .withDirectResponseChannel(SchedulerIpcChannel.UNREGISTER_TASK, {
      description: "Unregister (delete) a scheduled task",
      requestSchema: TaskRequestSchema,
      responseSchema: SuccessResponseSchema,
    })
    .withDirectResponseChannel(SchedulerIpcChannel.UPDATE_SCHEDULE, {
      description: "Update schedule timing (cron expression, timezone, name)",
      requestSchema: TaskRequestSchema.extend(ScheduleUpdatesSchema.shape),
      responseSchema: SuccessResponseSchema.extend({ nextRunTime: z.iso.datetime().optional() }),
    }),
);
