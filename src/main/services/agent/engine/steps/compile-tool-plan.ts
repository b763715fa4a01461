import type { ToolPlanLimits } from "../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../tools/search/provider-tool-call-plan.ts";
import type { RunConfig } from "./run-config.ts";

/** Some local models know no tools, and their servers refuse a request that has any. */
export function compileToolPlan(
  { tools, modelInfo }: Pick<RunConfig, "tools" | "modelInfo">,
  limits?: ToolPlanLimits,
): ProviderToolCallPlan {
  const plan = tools.compilePlan(limits);
  if (modelInfo?.capabilities.includes("tools") ?? true) return plan;
  return { ...plan, modelTools: {}, metaToolNames: [], visibleToolNames: [] };
}
