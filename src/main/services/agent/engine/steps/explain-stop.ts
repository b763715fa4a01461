import type { BudgetConfig } from "../../budgets/budget-config.ts";
import type { BudgetStopReason } from "../../budgets/check-budget-limits.ts";

const MINUTE_MS = 60_000;
const minutes = new Intl.NumberFormat("en-US", { style: "unit", unit: "minute", unitDisplay: "long" });
const dollars = new Intl.NumberFormat("en-US", { style: "currency", currency: "USD" });

const LIMITS: Readonly<Record<BudgetStopReason, (budget: BudgetConfig) => string>> = {
  max_steps_reached: ({ maxSteps }) => `an answer may take no more than ${maxSteps} steps`,
  max_tokens_reached: () => "I have read and written as much as I may for one answer",
  max_wall_clock_reached: ({ maxWallClockMs }) =>
    `an answer may take no longer than ${minutes.format(Math.ceil(maxWallClockMs / MINUTE_MS))}`,
  max_tool_calls_reached: ({ maxToolCalls }) => `an answer may use tools no more than ${maxToolCalls} times`,
  max_consecutive_errors_reached: ({ maxConsecutiveToolErrors }) =>
    `${maxConsecutiveToolErrors} things that I tried in a row have failed`,
  max_repeated_tool_calls_reached: () => "I have only been doing the same things again",
  max_cost_reached: ({ maxCostUsd }) => `an answer may cost no more than ${dollars.format(maxCostUsd ?? 0)}`,
  daily_max_cost_reached: ({ dailyMaxUsd }) =>
    `all answers of one day may cost no more than ${dollars.format(dailyMaxUsd ?? 0)}`,
  max_approval_escalations_reached: ({ maxApprovalEscalations }) =>
    `I may ask you no more than ${maxApprovalEscalations} times during one answer`,
  max_write_actions_reached: ({ maxWriteActions }) =>
    `an answer may change something no more than ${maxWriteActions} times`,
};

const ADVICE: Partial<Record<BudgetStopReason, string>> = {
  daily_max_cost_reached: "Ask me again tomorrow, or change the limit in the settings, under Assistant.",
  max_cost_reached:
    "Ask me to go on, and I’ll continue from here. You can change the limit in the settings, under Assistant.",
};

/** "an answer may cost no more than $1.00" */
export const nameLimit = (reason: BudgetStopReason, budget: BudgetConfig): string => LIMITS[reason](budget);

/** Tells the user why the assistant stops in the middle of its work. */
export function explainBudgetStop(reason: BudgetStopReason, budget: BudgetConfig): string {
  const { [reason]: advice = "Ask me to go on, and I’ll continue from here." } = ADVICE;
  return `I’ve stopped here, since ${nameLimit(reason, budget)}. ${advice}`;
}

/** Why a model has stopped in the middle of its answer. Nothing where it has said all. */
export function explainCutOff(finishReason: string): string | undefined {
  if (finishReason === "length") {
    return "My answer breaks off here, since the model can’t write more at once. Ask me to go on, and I’ll continue.";
  }
  if (finishReason === "content-filter") {
    return "My answer breaks off here, since the model’s provider doesn’t let it say more about this.";
  }
  return undefined;
}

/** Later answers know nothing of the tools of this one, and would have them do the same again. */
export function listBegunChanges(changes: readonly string[]): string {
  return `I had already begun:\n\n${changes.map((name) => `- ${name}`).join("\n")}`;
}
