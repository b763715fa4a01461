import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { computeContextBudget } from "../../memory/history/budget/compute-context-budget.ts";
import type { BudgetProvenance } from "../../memory/history/budget/context-budget.ts";
import { resolveExternalModelBudget } from "../../memory/history/budget/resolve-external-model-budget.ts";
import { toTokenLimit } from "../../memory/history/budget/to-token-count.ts";
import type { HistoryMessage } from "../../memory/history/checkpoints/checkpoint-summarizer.ts";
import type { HydratedHistory } from "../../memory/history/hydrated-history.ts";
import { ThreadHistoryHydrator } from "../../memory/history/thread-history-hydrator.ts";
import type { EngineStores } from "../engine-stores.ts";

export interface ExternalHistoryOptions {
  readonly modelId?: string | undefined;
  /** In tokens, as is what is kept free for the question. */
  readonly contextWindow?: number | undefined;
  readonly reserveInputTokens?: number | undefined;
}

export interface ExternalHistory extends Pick<HydratedHistory, "summaryCheckpoints"> {
  readonly messages: readonly HistoryMessage[];
  readonly provenance: BudgetProvenance;
  readonly metrics: { readonly selectedTokenEstimate: number; readonly totalMessages: number };
}

const UNNAMED_MODEL = "external-runtime";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** What a program outside is told of a conversation, and why it is told that much. It never has a summary written. */
export async function hydrateExternalHistory(
  threadId: string,
  options: ExternalHistoryOptions,
  stores: Partial<Pick<EngineStores, "messageStore" | "summaryCheckpointStore">>,
): Promise<ExternalHistory> {
  const { memoryBudget, provenance } = budgetFor(options);
  const { messageStore, summaryCheckpointStore } = stores;
  if (!messageStore) {
    logger.debug("Thread history hydration skipped — no message store", { threadId });
    return { messages: [], provenance, metrics: { selectedTokenEstimate: 0, totalMessages: 0 } };
  }
  const hydrator = new ThreadHistoryHydrator(messageStore, {
    ...(summaryCheckpointStore && {
      summaryCheckpoints: { store: summaryCheckpointStore, minimumTrimmedMessages: Number.MAX_SAFE_INTEGER },
    }),
  });
  const history = await hydrator.hydrateWithMetrics(threadId, memoryBudget);
  const { messages, selectedTokenEstimate, totalMessages, summaryCheckpoints } = history;
  return {
    messages: [...messages],
    provenance,
    metrics: { selectedTokenEstimate, totalMessages },
    ...(summaryCheckpoints && { summaryCheckpoints }),
  };
}

function budgetFor({ modelId, contextWindow, reserveInputTokens }: ExternalHistoryOptions) {
  const id = modelId?.trim() || UNNAMED_MODEL;
  const known = resolveExternalModelBudget(id);
  const limits = known.source === "known" ? known : undefined;
  const givenWindow = toTokenLimit(contextWindow);
  const reserve = toTokenLimit(reserveInputTokens);
  const metadataSource = limits ? "catalog-metadata" : givenWindow ? "provider-metadata" : undefined;
  return computeContextBudget({
    modelId: id,
    providerId: null,
    metadataSource,
    model: { id, contextWindow: givenWindow ?? limits?.contextWindow, maxOutput: limits?.maxOutput },
    ...(reserve && { runNeeds: { currentUserMessageTokens: reserve } }),
  });
}
