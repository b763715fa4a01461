import { randomUUID } from "node:crypto";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AgentEngine } from "../../agent/engine/agent-engine.ts";
import type { ExternalHistory } from "../../agent/engine/chat/hydrate-external-history.ts";
import { computeContextBudget } from "../../agent/memory/history/budget/compute-context-budget.ts";
import type { BudgetProvenance } from "../../agent/memory/history/budget/context-budget.ts";
import type { HistoryMessage } from "../../agent/memory/history/checkpoints/checkpoint-summarizer.ts";
import { estimateTokens } from "../../agent/memory/history/estimate-tokens.ts";
import { isInjectedSummary } from "../../agent/memory/history/injected-summary.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";
import {
  buildContextAssemblyReceipt,
  type ExternalContextAssemblyReceipt,
} from "../turns/build-context-assembly-receipt.ts";

export interface AssembledHistory {
  /** Oldest first, as are the summaries of what was before them. */
  readonly conversationHistory: readonly HistoryMessage[];
  readonly conversationSummary: readonly HistoryMessage[];
  readonly contextAssemblyReceipt: ExternalContextAssemblyReceipt;
}

/** Gives the engine that knows the conversations, where there is one. */
export type FindHistorySource = () => Promise<
  Pick<AgentEngine, "hydrateThreadHistoryWithReceipt"> | undefined
>;

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** What a program is told of the conversation that it goes on with. Never fails: at worst it only gets the message. */
export async function assembleConversationHistory(
  request: ExternalTurnRequest,
  instance: ProviderInstance,
  findEngine: FindHistorySource,
): Promise<AssembledHistory> {
  const { threadId, vaultId, scopeLockHash, attachmentContext, attachmentRefs } = request;
  const { id: providerInstanceId, providerKind } = instance;
  const modelId = request.model ?? instance.model ?? providerKind;
  const history = await readHistory(request, instance, modelId, findEngine);
  const { messages = [], summaryCheckpoints, metrics } = history ?? {};
  const conversationHistory = messages.filter((message) => !isInjectedSummary(message));
  const { selected = [], omitted = [] } = summaryCheckpoints ?? {};
  return {
    conversationHistory,
    conversationSummary: messages.filter(isInjectedSummary),
    contextAssemblyReceipt: buildContextAssemblyReceipt({
      ...{ assemblyId: randomUUID(), threadId, vaultId, providerInstanceId, providerKind, scopeLockHash },
      status: history ? "ok" : "fail-open",
      attachmentCount: attachmentContext?.selectedCount ?? attachmentRefs?.length,
      historyTurnCount: conversationHistory.length,
      ...metrics,
      summaryCheckpointSelectedCount: selected.length,
      summaryCheckpointOmittedCount: omitted.length,
      summaryCoveredMessageCount: selected.reduce(
        (sum, { coveredMessageCount }) => sum + coveredMessageCount,
        0,
      ),
      provenance: history?.provenance ?? defaultProvenance(modelId),
    }),
  };
}

async function readHistory(
  { threadId, vaultId, message, attachmentContext }: ExternalTurnRequest,
  { id: externalRuntimeInstanceId, providerKind }: ProviderInstance,
  modelId: string,
  findEngine: FindHistorySource,
): Promise<ExternalHistory | undefined> {
  const run = { threadId, vaultId, providerKind, externalRuntimeInstanceId };
  try {
    const engine = await findEngine();
    if (!engine) {
      const reason = "agent-engine-unavailable";
      logger.debug("External runtime conversation history skipped", { ...run, reason });
      return undefined;
    }
    const reserveInputTokens = estimateTokens(message) + estimateTokens(attachmentContext?.contextText ?? "");
    const history = await engine.hydrateThreadHistoryWithReceipt(threadId, { modelId, reserveInputTokens });
    const { messages, summaryCheckpoints, metrics, provenance } = history;
    logger.info("External runtime conversation history assembled", {
      ...run,
      historyTurnCount: messages.filter((message) => !isInjectedSummary(message)).length,
      summaryCheckpointCount: summaryCheckpoints?.selected.length ?? 0,
      totalMessages: metrics.totalMessages,
      budgetSource: provenance.source,
      effectiveContextWindow: provenance.effectiveContextWindow,
    });
    return history;
  } catch (error) {
    const details = { ...run, error: messageOf(error) };
    logger.warn("External runtime conversation history hydration failed", details);
    return undefined;
  }
}

function defaultProvenance(modelId: string): BudgetProvenance {
  return computeContextBudget({ modelId, providerId: null, model: null }).provenance;
}
