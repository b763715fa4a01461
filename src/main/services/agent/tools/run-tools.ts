import type { ToolSet } from "ai";
import type { ToolCatalogIndex } from "./catalog/tool-catalog-index.ts";
import { compileToolSearchPlan, type ToolSearchPlanInput } from "./search/compile-tool-search-plan.ts";
import type { ProviderToolCallPlan } from "./search/provider-tool-call-plan.ts";
import type { ToolSearchStrategyConfig } from "./search/tool-search-strategy-config.ts";

/** The tools of one run, and what its model has found of them so far. */
export class RunTools {
  readonly resolvedTools: Readonly<ToolSet>;
  readonly catalog: ToolCatalogIndex;
  readonly #input: Omit<ToolSearchPlanInput, "runtimeState">;
  readonly #loadedActionIds = new Set<string>();

  constructor(input: Omit<ToolSearchPlanInput, "runtimeState"> & { readonly toolCatalog: ToolCatalogIndex }) {
    this.resolvedTools = input.resolvedTools;
    this.catalog = input.toolCatalog;
    this.#input = input;
  }

  /** For the next call of the model. With fewer eager tools its prompt is shorter. */
  compilePlan(
    overrides: Pick<Partial<ToolSearchStrategyConfig>, "eagerToolCount"> = {},
  ): ProviderToolCallPlan {
    return compileToolSearchPlan({
      ...this.#input,
      strategyConfig: { ...this.#input.strategyConfig, ...overrides },
      runtimeState: { loadedActionIds: [...this.#loadedActionIds] },
    });
  }

  /** What a search has found stays with the model for the rest of the run. */
  load(actionIds: readonly string[]): void {
    for (const actionId of actionIds) this.#loadedActionIds.add(actionId);
  }
}
