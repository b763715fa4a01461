import type { ToolSet } from "ai";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import type { ToolCatalogIndex } from "./catalog/tool-catalog-index.ts";
import { compileToolSearchPlan, type ToolSearchPlanInput } from "./search/compile-tool-search-plan.ts";
import type { ProviderToolCallPlan } from "./search/provider-tool-call-plan.ts";

export interface ToolPlanLimits {
  /** How many tools the model sees without searching. */
  readonly eagerToolCount?: number;
  /** How many of those that it has found. */
  readonly loadedToolCount?: number;
}

/** The tools of one run, and what its model has found of them so far. */
export class RunTools {
  readonly resolvedTools: Readonly<ToolSet>;
  readonly catalog: ToolCatalogIndex;
  readonly #input: Omit<ToolSearchPlanInput, "runtimeState">;
  /** What each search has found, the best first, and what of it was called since. */
  readonly #searches: (readonly string[])[] = [];

  constructor(input: Omit<ToolSearchPlanInput, "runtimeState"> & { readonly toolCatalog: ToolCatalogIndex }) {
    this.resolvedTools = input.resolvedTools;
    this.catalog = input.toolCatalog;
    this.#input = input;
  }

  /** Whether the model may call an action, be it that it has to search for it first. */
  get hasTool(): HasTool {
    return this.catalog.hasTool;
  }

  /** How many tools the latest search has found, or are in use since. */
  get latestCount(): number {
    return this.#searches.findLast(({ length }) => length > 0)?.length ?? 0;
  }

  /** The same tools for a run whose model sees at first what stands in this plan. */
  beginningWith({ decision: { config: strategyConfig } }: ProviderToolCallPlan): RunTools {
    const tools = new RunTools({ ...this.#input, toolCatalog: this.catalog, strategyConfig });
    for (const actionIds of this.#searches) tools.load(actionIds);
    return tools;
  }

  /** For the next call of the model. With fewer tools its prompt is shorter. */
  compilePlan({ eagerToolCount, loadedToolCount }: ToolPlanLimits = {}): ProviderToolCallPlan {
    return compileToolSearchPlan({
      ...this.#input,
      strategyConfig: {
        ...this.#input.strategyConfig,
        // Whoever sees fewer tools can search for the others, however few there are.
        ...(eagerToolCount !== undefined && { eagerToolCount, activationToolCount: 0 }),
      },
      runtimeState: { loadedActionIds: this.#listLoaded(loadedToolCount) },
    });
  }

  /** What a search has found stays with the model for the rest of the run, as long as there is room. */
  load(actionIds: readonly string[]): void {
    this.#searches.push(actionIds);
  }

  /** Of the tools that were found, those that the model is using are the last to make room. */
  noteCalls(toolNames: readonly string[]): void {
    const found = new Set(this.#searches.flat());
    const called = toolNames.flatMap((name) => this.catalog.getActionIdForProviderName(name) ?? []);
    this.load(called.filter((actionId) => found.has(actionId)));
  }

  #listLoaded(count = Number.POSITIVE_INFINITY): string[] {
    const latestFirst = new Set(this.#searches.toReversed().flat());
    const kept = new Set([...latestFirst].slice(0, count));
    return [...new Set(this.#searches.flat())].filter((actionId) => kept.has(actionId));
  }
}
