import type { ModelInfo } from "../../../../../../../shared/models/model-info.ts";
import type { MemoryConfig } from "../../../agents/agent-configuration.ts";

/** Where it is known from how much a model can read. */
export type ModelMetadataSource = "provider-metadata" | "catalog-metadata" | "fallback";

/** Why something got less than it could have had. */
export type ClampReason =
  | "fallback-context-window"
  | "fallback-max-output"
  | "agent-context-window"
  | "output-reserve-policy"
  | "memory-token-limit"
  | "history-cap"
  | "input-reserve-pressure";

/** What is known of the sizes of a run, in tokens. */
export interface RunNeeds {
  readonly requestedMaxOutputTokens?: number | null | undefined;
  readonly systemPromptTokens?: number | null | undefined;
  readonly currentUserMessageTokens?: number | null | undefined;
  /** Absent for a run without tools. */
  readonly toolCatalogTokens?: number | null | undefined;
}

export type BudgetedModel = Pick<ModelInfo, "id"> & {
  readonly provider?: string | null;
  readonly contextWindow?: number | null;
  readonly maxOutput?: number | null;
};

export interface ContextBudgetInput {
  readonly modelId: string;
  readonly providerId: string | null;
  readonly metadataSource?: ModelMetadataSource | undefined;
  readonly model: BudgetedModel | null;
  readonly agentContextWindow?: number | null | undefined;
  readonly memoryConfig?: MemoryConfig | undefined;
  readonly runNeeds?: RunNeeds | undefined;
}

/** How the tokens that a model can read are shared out. */
export interface BudgetAllocation {
  readonly totalBudget: number;
  /** All but what is kept for the answer. */
  readonly inputBudget: number;
  readonly outputReserve: number;
  readonly systemPromptBudget: number;
  readonly currentUserMessageBudget: number;
  readonly toolCatalogBudget: number;
  readonly toolResultBudget: number;
  /** For earlier turns and what stands in their place. */
  readonly historyBudget: number;
  readonly retrievalBudget: number;
  readonly derivedBudget: number;
  readonly unallocatedBudget: number;
}

export type MemoryBudget = Pick<
  BudgetAllocation,
  | "totalBudget"
  | "systemPromptBudget"
  | "historyBudget"
  | "retrievalBudget"
  | "derivedBudget"
  | "toolResultBudget"
>;

/** Tells afterwards why a run saw as much as it saw. */
export interface BudgetProvenance {
  readonly source: ModelMetadataSource;
  readonly model: {
    readonly id: string;
    readonly providerId: string | null;
    readonly contextWindow: number | null;
    readonly maxOutput: number | null;
  };
  readonly modelContextWindow: number | null;
  readonly modelMaxOutput: number | null;
  readonly effectiveContextWindow: number;
  readonly inputBudget: number;
  readonly outputReserve: number;
  readonly clampReasons: readonly ClampReason[];
}

export interface ContextBudget {
  readonly allocation: BudgetAllocation;
  readonly memoryBudget: MemoryBudget;
  readonly provenance: BudgetProvenance;
}
