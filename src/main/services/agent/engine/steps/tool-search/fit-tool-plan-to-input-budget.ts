import type { RunTools } from "../../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";
import { type CallPrompt, type CallPromptEstimate, estimateCallPrompt } from "./estimate-call-prompt.ts";

export interface ToolFitting extends Pick<CallPrompt, "messages"> {
  readonly initialToolPlan: ProviderToolCallPlan;
  readonly compileToolPlan: RunTools["compilePlan"];
  /** It tells how many tools are left to search for. */
  readonly baseSystemForCall: (plan: ProviderToolCallPlan) => string;
  /** In tokens. */
  readonly inputBudget: number;
}

export type FittedToolPlan = CallPromptEstimate & { readonly toolPlan: ProviderToolCallPlan };

/**
 * Shows the model as many tools as its prompt has room for, and lets it search for the others. Nothing where even none would
 * be too many, or where it can't search.
 */
export function fitToolPlanToInputBudget(fitting: ToolFitting): FittedToolPlan | undefined {
  const { initialToolPlan, compileToolPlan, baseSystemForCall, messages, inputBudget } = fitting;
  const { summary, decision } = initialToolPlan;
  const most = Math.min(decision.config.eagerToolCount, summary.eagerCount - 1);
  for (let eagerToolCount = most; eagerToolCount >= 0; eagerToolCount -= 1) {
    const toolPlan = compileToolPlan({ eagerToolCount });
    if (toolPlan.strategy === "all-eager") return undefined;
    const estimate = estimateCallPrompt({ system: baseSystemForCall(toolPlan), messages }, toolPlan);
    if (estimate.contextPromptTokenEstimate <= inputBudget) return { toolPlan, ...estimate };
  }
  return undefined;
}
