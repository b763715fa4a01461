import { z } from "zod";
import type { ActionDefinition } from "../action-registry/action-registry.ts";
import {
  TaskListResponseSchema,
  TaskRequestSchema,
  TaskResponseSchema,
  TriggerResponseSchema,
} from "./scheduler-channel-config.ts";
import type { SchedulerSubsystem } from "./scheduler-subsystem.ts";

export const SCHEDULER_DOMAIN = "scheduler";

type Capabilities = Pick<ActionDefinition, "surfaces" | "tier" | "sideEffectClass" | "trustLevel">;

const READ_ONLY: Capabilities = {
  surfaces: ["in-app", "mcp", "cli", "internal"],
  tier: ["free"],
  sideEffectClass: "read",
  trustLevel: "sandboxed",
};
const SIDE_EFFECTING: Capabilities = { ...READ_ONLY, sideEffectClass: "write" };

// The answer comes when the run has ended, and an import can take long.
const TRIGGER_TIMEOUT_MS = 6 * 60 * 60_000;

export function createSchedulerActions(
  scheduler: Pick<SchedulerSubsystem, "getTask" | "getAllTasks" | "getTasksByKind" | "triggerTaskNow">,
): ActionDefinition[] {
  return [
    defineAction({
      ...READ_ONLY,
      id: "scheduler.getTask",
      name: "Get Scheduled Task",
      description: "Get a scheduled task definition, including its persisted action input",
      domain: SCHEDULER_DOMAIN,
      inputSchema: TaskRequestSchema,
      outputSchema: TaskResponseSchema,
      vaultScoped: false,
      longRunning: false,
      tags: ["scheduling", "read"],
      execute: async ({ taskId }) => ({ task: scheduler.getTask(taskId) }),
    }),
    defineAction({
      ...READ_ONLY,
      id: "scheduler.listTasks",
      name: "List Scheduled Tasks",
      description: "List scheduled task definitions, optionally filtered by task kind",
      domain: SCHEDULER_DOMAIN,
      inputSchema: z.object({ taskKind: z.string().optional() }),
      outputSchema: TaskListResponseSchema,
      vaultScoped: false,
      longRunning: false,
      tags: ["scheduling", "read"],
      execute: async ({ taskKind }) => ({
        tasks: taskKind ? scheduler.getTasksByKind(taskKind) : scheduler.getAllTasks(),
      }),
    }),
    defineAction({
      ...SIDE_EFFECTING,
      id: "scheduler.triggerNow",
      name: "Trigger Task Now",
      description: "Immediately execute a scheduled task, bypassing its cron schedule",
      domain: SCHEDULER_DOMAIN,
      inputSchema: TaskRequestSchema,
      outputSchema: TriggerResponseSchema,
      hitl: { agent: "required" },
      vaultScoped: false,
      longRunning: true,
      timeoutMs: TRIGGER_TIMEOUT_MS,
      tags: ["scheduling"],
      execute: async ({ taskId }) => ({ success: true, executionId: await scheduler.triggerTaskNow(taskId) }),
    }),
  ];
}

// Ties what an action takes and gives to its schemas.
function defineAction<Input, Output>(definition: ActionDefinition<Input, Output>): ActionDefinition {
  return definition;
}
