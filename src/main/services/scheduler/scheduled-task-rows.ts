import { z } from "zod";
import type { ScheduledTaskRow, TaskExecutionRow } from "../../database/storage/scheduled-task-storage.ts";
import { LOCAL_TIMEZONE, type ScheduledTaskConfig } from "./scheduled-task-config.ts";
import type { TaskExecutionRecord } from "./scheduler-channel-config.ts";

const StoredRecord = z.record(z.string(), z.unknown());

export function toTaskRow(config: ScheduledTaskConfig, now: number): ScheduledTaskRow {
  return {
    id: config.id,
    name: config.name,
    cron_expression: config.cronExpression,
    timezone: config.timezone || LOCAL_TIMEZONE,
    enabled: config.enabled,
    action_id: config.actionId,
    action_input: JSON.stringify(config.actionInput),
    task_kind: config.taskKind,
    created_at: now,
    updated_at: now,
  };
}

export function toTaskConfig(
  row: ScheduledTaskRow,
  actionInput: ScheduledTaskConfig["actionInput"],
): ScheduledTaskConfig {
  return {
    id: row.id,
    name: row.name,
    cronExpression: row.cron_expression,
    timezone: row.timezone || LOCAL_TIMEZONE,
    enabled: row.enabled,
    actionId: row.action_id,
    actionInput,
    taskKind: row.task_kind,
  };
}

export function toExecutionRecord(row: TaskExecutionRow): TaskExecutionRecord {
  return {
    taskId: row.scheduled_task_id,
    success: row.success,
    executedAt: new Date(row.executed_at),
    durationMs: row.duration_ms,
    ...(row.error !== null && { error: row.error }),
    ...(row.error_details !== null && { errorDetails: parseRecord(row.error_details) }),
  };
}

/** Gives nothing when the text is no record. */
export function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    return StoredRecord.parse(JSON.parse(text));
  } catch {
    return undefined;
  }
}
