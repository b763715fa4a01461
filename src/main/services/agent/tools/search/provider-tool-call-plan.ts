import type { ToolSet } from "ai";
import type { ToolCatalogEntry } from "../catalog/tool-catalog-entry.ts";
import type {
  ToolAvailabilityContext,
  ToolAvailabilityCounts,
  ToolCatalogIndex,
} from "../catalog/tool-catalog-index.ts";
import type {
  ToolSearchDecision,
  ToolSearchFallbackReason,
  ToolSearchStrategy,
} from "./decide-tool-search-strategy.ts";

export type ToolsByName = Readonly<ToolSet>;

/** The tools of one call of a model: those that it sees, and those that it may call. */
export interface ProviderToolCallPlan {
  readonly strategy: ToolSearchStrategy;
  readonly decision: ToolSearchDecision;
  readonly modelTools: ToolsByName;
  readonly executableTools: ToolsByName;
  readonly eligibleCatalog: readonly ToolCatalogEntry[];
  readonly eagerCatalog: readonly ToolCatalogEntry[];
  /** Only a search brings these before the model. */
  readonly deferredCatalog: readonly ToolCatalogEntry[];
  /** Earlier searches of the run have found these. */
  readonly loadedCatalog: readonly ToolCatalogEntry[];
  readonly loadedActionIds: readonly string[];
  readonly providerNameToActionId: ReadonlyMap<string, string>;
  readonly actionIdToProviderName: ReadonlyMap<string, string>;
  /** Tools that search for tools. */
  readonly metaToolNames: readonly string[];
  readonly visibleToolNames: readonly string[];
  readonly executableToolNames: readonly string[];
  /** Tools of the run that are no actions. */
  readonly legacyToolNames: readonly string[];
  readonly openaiNamespaces: OpenAINamespaces;
  readonly summary: ProviderToolCallPlanSummary;
  readonly catalog?: ToolCatalogIndex | undefined;
}

export interface OpenAINamespaces {
  readonly namespaces: readonly {
    readonly namespace: string;
    readonly functionNames: readonly string[];
    readonly actionIds: readonly string[];
  }[];
  readonly qualifiedNameToActionId: ReadonlyMap<string, string>;
}

export interface ProviderToolCallPlanSummary {
  readonly strategy: ToolSearchStrategy;
  readonly fallbackReason?: ToolSearchFallbackReason | undefined;
  readonly eligibleCount: number;
  readonly eagerCount: number;
  readonly deferredCount: number;
  readonly loadedCount: number;
  readonly executableCount: number;
  readonly visibleCount: number;
  readonly metaToolNames: readonly string[];
  readonly globalCount: number;
  readonly agentVisibleCount: number;
  readonly configFilteredCount: number;
  readonly availabilityContext?: ToolAvailabilityContext | undefined;
  readonly availabilityCounts?: ToolAvailabilityCounts | undefined;
}
