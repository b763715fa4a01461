/*
 * Reads the earlier conversation through the engine, within the room that the new message leaves,
 * and turns it into what a program is given. The messages come back as one list, which is split
 * into real turns and injected summaries, and a receipt records how many of each were used or left
 * out. When there is no engine or reading fails, an empty history with a freshly computed budget
 * takes its place, so the later steps are the same either way. Only the receipt's status then
 * tells the two apart from a thread that is really empty.
 */
import { randomUUID } from "node:crypto";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AgentEngine } from "../../agent/engine/agent-engine.ts";
import type { ExternalHistory } from "../../agent/engine/chat/hydrate-external-history.ts";
import { computeContextBudget } from "../../agent/memory/history/budget/compute-context-budget.ts";
import type { HistoryMessage } from "../../agent/memory/history/checkpoints/checkpoint-summarizer.ts";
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
  const { id: externalRuntimeInstanceId, providerKind } = instance;
  const run = { threadId, vaultId, providerKind, externalRuntimeInstanceId };
  // The request's model wins over the instance's, and the provider kind is the last resort: a
  // codex instance without a model gives "codex". The same id is used for reading and for the
  // fallback budget.
  const modelId = request.model ?? instance.model ?? providerKind;
  const history = await readHistory(request, modelId, findEngine, run);
  const { messages, metrics, provenance, summaryCheckpoints } = history ?? nothingKnownOf(modelId);
  // The fallback history has no checkpoints, so both lists default to empty and the counts below
  // become 0.
  const { selected = [], omitted = [] } = summaryCheckpoints ?? {};
  // Summaries are left out here and returned apart, so they don't count as turns in the receipt.
  const conversationHistory = messages.filter((message) => !isInjectedSummary(message));
  const historyTurnCount = conversationHistory.length;
  if (history) {
    logger.info("External runtime conversation history assembled", {
      ...run,
      historyTurnCount,
      summaryCheckpointCount: selected.length,
      totalMessages: metrics.totalMessages,
      budgetSource: provenance.source,
      effectiveContextWindow: provenance.effectiveContextWindow,
    });
  }
  // The status depends on whether a history was read, not on its length: a new thread without
  // messages is still "ok". A selectedCount of 0 is kept as the attachment count, and the number
  // of references is used only where there is no count.
  return {
    conversationHistory,
    conversationSummary: messages.filter(isInjectedSummary),
    contextAssemblyReceipt: buildContextAssemblyReceipt({
      assemblyId: randomUUID(),
      threadId,
      vaultId,
      providerKind,
      scopeLockHash,
      provenance,
      providerInstanceId: externalRuntimeInstanceId,
      status: history ? "ok" : "fail-open",
      attachmentCount: attachmentContext?.selectedCount ?? attachmentRefs?.length,
      historyTurnCount,
      ...metrics,
      summaryCheckpointSelectedCount: selected.length,
      summaryCheckpointOmittedCount: omitted.length,
      summaryCoveredMessageCount: selected.reduce((sum, entry) => sum + entry.coveredMessageCount, 0),
    }),
  };
}

/**
 * Gives undefined both for a missing engine, which is logged at debug level, and for an error,
 * which is logged as a warning. The caller treats the two alike.
 */
async function readHistory(
  { threadId, message, attachmentContext }: ExternalTurnRequest,
  modelId: string,
  findEngine: FindHistorySource,
  run: object,
): Promise<ExternalHistory | undefined> {
  try {
    const engine = await findEngine();
    if (!engine) {
      const reason = "agent-engine-unavailable";
      logger.debug("External runtime conversation history skipped", { ...run, reason });
      return undefined;
    }
    // Room for the message and the text of its attachments is set aside first, so the history has
    // to fit into what is left.
    const reserveInputTokens = estimateTokens(message) + estimateTokens(attachmentContext?.contextText ?? "");
    // The await has to stay: without it a rejected promise would leave this function past the
    // catch, and the whole assembly would fail.
    return await engine.hydrateThreadHistoryWithReceipt(threadId, { modelId, reserveInputTokens });
  } catch (error) {
    const details = { ...run, error: messageOf(error) };
    logger.warn("External runtime conversation history hydration failed", details);
    return undefined;
  }
}

function nothingKnownOf(modelId: string): ExternalHistory {
  const { provenance } = computeContextBudget({ modelId, providerId: null, model: null });
  return { messages: [], provenance, metrics: { totalMessages: 0, selectedTokenEstimate: 0 } };
}
