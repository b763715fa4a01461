import type { ProviderModel } from "../../../../local-models/language-model.ts";
import type { ToolSearchStrategy } from "../../../tools/search/decide-tool-search-strategy.ts";
import type { RunConfig } from "../run-config.ts";
import { createModelCallTelemetryMiddleware } from "./create-model-call-telemetry-middleware.ts";

export interface RunModels {
  /** Some searches for tools need another interface of the same provider. */
  for(strategy: ToolSearchStrategy): ProviderModel;
}

/** The run's models, whose calls are told to whoever follows the run. */
export async function observeModels(
  { model, toolSearchResponsesModel = model, telemetry }: RunConfig,
  getStepNumber: () => number,
): Promise<RunModels> {
  const { wrapLanguageModel } = await import("ai");
  const middleware =
    telemetry && createModelCallTelemetryMiddleware({ integration: telemetry, getStepNumber });
  const observe = (observed: ProviderModel) =>
    middleware ? wrapLanguageModel({ model: observed, middleware }) : observed;
  const ordinary = observe(model);
  const searching = observe(toolSearchResponsesModel);
  return {
    for: (strategy) => (strategy === "openai-client" || strategy === "openai-hosted" ? searching : ordinary),
  };
}
