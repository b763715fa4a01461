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

/** Shows the model as many tools as its prompt has room for. Nothing where even none would be too many. */
export function fitToolPlanToInputBudget(fitting: ToolFitting): FittedToolPlan | undefined {
  const { initialToolPlan, compileToolPlan, baseSystemForCall, messages, inputBudget } = fitting;
  const { strategy, summary, decision } = initialToolPlan;
  if (strategy === "all-eager" || summary.eagerCount === 0) return undefined;
  for (let eagerToolCount = decision.config.eagerToolCount - 1; eagerToolCount >= 0; eagerToolCount -= 1) {
    const toolPlan = compileToolPlan({ eagerToolCount });
    const estimate = estimateCallPrompt({ system: baseSystemForCall(toolPlan), messages }, toolPlan);
    if (estimate.contextPromptTokenEstimate <= inputBudget) return { toolPlan, ...estimate };
  }
  return undefined;
}
