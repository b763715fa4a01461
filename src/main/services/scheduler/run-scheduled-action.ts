import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { openUserVault } from "../../database/vault/open-user-vault.ts";
import type { ActionRegistry } from "../action-registry/action-registry.ts";
import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";

export type TaskTrigger = "cron" | "manual";

/** Who does the work of scheduled tasks, and in whose name. */
export interface ScheduledActionRunner {
  actionRegistry?: ActionRegistry;
  appExecutionContext?: ExecutionContext;
}

/** Does what the task is there for, and fails when that fails in any way. Gives what is missing of its work, if anything. */
export async function runScheduledAction(
  { actionRegistry, appExecutionContext }: ScheduledActionRunner,
  { id, actionId, actionInput }: ScheduledTaskConfig,
  trigger: TaskTrigger,
): Promise<string | undefined> {
  if (!actionRegistry) throw new Error("ActionRegistry not available — cannot dispatch scheduled task");
  if (!appExecutionContext) {
    throw new Error("AppExecutionContext not available — cannot dispatch scheduled task");
  }
  const input = { ...actionInput, _triggeredBy: trigger, _taskId: id };
  const context = actionRegistry.get(actionId)?.vaultScoped
    ? await enterVault(appExecutionContext, actionInput.vaultId)
    : appExecutionContext;
  const result = await actionRegistry.invoke(actionId, input, context, {
    surface: "internal",
    invocationContextHint: "scheduled-task",
  });
  if (!result.success) throw new Error(result.error?.message || `Action ${actionId} failed`);
  const { success, error, shortfall } = (result.data ?? {}) as Readonly<Record<string, unknown>>;
  if (success === false) {
    throw new Error(typeof error === "string" && error ? error : `Action ${actionId} reported failure`);
  }
  return typeof shortfall === "string" ? shortfall : undefined;
}

/** The application is in no vault by itself: a task names one as its input's `vaultId`, or works in the active one. */
async function enterVault(application: ExecutionContext, vaultId: unknown): Promise<ExecutionContext> {
  const { id, name, path } = await openUserVault(typeof vaultId === "string" ? vaultId : undefined);
  return application.inVault({ id, name, path });
}
