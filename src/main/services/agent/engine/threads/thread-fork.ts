import { randomUUID } from "node:crypto";
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { ForkThreadRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { ForkThreadResult } from "../../../../../../shared/agent/agent-threads.ts";
import type { HITLAdapter } from "../../../action-registry/hitl-adapter.ts";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import { gateForkSummarizationCost } from "../../memory/history/fork/gate-fork-summarization-cost.ts";
import { ThreadForker } from "../../memory/history/fork/thread-forker.ts";
import { buildForkSummaryPreview } from "../../memory/history/summaries/build-fork-summary-preview.ts";
import {
  ConversationSummarizer,
  type ConversationSummary,
} from "../../memory/history/summaries/conversation-summarizer.ts";
import { ProviderSummaryExecutor } from "../../memory/history/summaries/provider-summary-executor.ts";
import { ownModelOf } from "../../runs/own-model-of.ts";
import { prepareRunModel } from "../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import { ForkWriter } from "./fork-writer.ts";
import { type ConversationToFork, readConversationToFork } from "./read-conversation-to-fork.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";

export interface ThreadForkParts {
  readonly stores: EngineStores;
  readonly summaries: Pick<ThreadSummaries, "describe">;
  readonly publisher: Pick<EnginePublisher, "publish">;
  readonly registry: AgentRegistry;
  readonly expenses: ModelExpenses;
  /** Asks whether a dear summary may be written. */
  readonly approvals: HITLAdapter;
  readonly resolveCostPreviewThresholdUsd: () => Promise<number>;
}

const DEFAULT_TAIL = 2;

/** Goes on with a conversation in a new one, whose model never saw the old one. */
export class ThreadFork {
  readonly #parts: ThreadForkParts;

  constructor(parts: ThreadForkParts) {
    this.#parts = parts;
  }

  /** Throws, with nothing written, when the user doesn't want to pay for the summary. */
  async forkThread(request: ForkThreadRequest): Promise<ForkThreadResult> {
    const { stores, publisher, summaries } = this.#parts;
    const { sourceThreadId, targetModelId: targetModel, agentId, options } = request;
    const existed = (await stores.threadManager.get(sourceThreadId)) !== null;
    const conversation = await readConversationToFork(
      ...[stores, sourceThreadId, options?.verbatimTailCount ?? DEFAULT_TAIL],
    );
    const { summary, verbatimMessages, summarizedMessageCount, summarizationCostUsd } = await this.#summarize(
      ...[request, conversation],
    );
    const source = await stores.threadManager.get(sourceThreadId);
    // What was said must not outlive the conversation, without its vault and its limits.
    if (existed && !source) throw new Error(`Thread ${sourceThreadId} was deleted`);
    const scopeLock = source?.metadata.scopeLock;
    const memoryWriter = new ForkWriter(stores, { agentId, vaultId: source?.vaultId ?? "" });
    const { threadId } = await new ThreadForker({ memoryWriter }).fork({
      ...{ sourceThreadId, summary, verbatimMessages, targetModel, agentId },
      ...(scopeLock ? { threadMetadata: { scopeLock } } : {}),
    });
    const thread = await stores.threadManager.get(threadId);
    if (!thread) throw new Error("Fork thread creation did not return a thread");
    const { title, metadata } = thread;
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, title, metadata });
    return {
      newThreadId: threadId,
      newThread: await summaries.describe(thread),
      verbatimMessageCount: verbatimMessages.length,
      ...{ summary, summarizedMessageCount, summarizationCostUsd },
    };
  }

  async #summarize(
    { sourceThreadId, sourceModelId, agentId, options = {} }: ForkThreadRequest,
    { messages, coveredCount }: ConversationToFork,
  ): Promise<Omit<ConversationSummary, "summaryTokenCount">> {
    const { summaryStrategy: strategy = "hybrid", verbatimTailCount = DEFAULT_TAIL } = options;
    const summaryOptions = { modelId: sourceModelId, strategy, verbatimTailCount };
    const preview = buildForkSummaryPreview(messages, summaryOptions);
    const { shouldSummarize, verbatimMessages, summarizedMessageCount } = preview;
    if (!shouldSummarize) {
      return { summary: "", verbatimMessages, summarizedMessageCount, summarizationCostUsd: 0 };
    }
    const { model: handle, modelInfo: info } = await this.#resolveModel(agentId, sourceModelId);
    if (!info) throw new Error(`Model ${sourceModelId} is not configured`);
    await gateForkSummarizationCost({
      ...{ preview, modelInfo: info, sourceThreadId, agentId, executionId: randomUUID() },
      costPreviewThresholdUsd: await this.#parts.resolveCostPreviewThresholdUsd(),
      hitlAdapter: this.#parts.approvals,
    });
    const summarizer = new ConversationSummarizer({
      memoryReader: { getMessages: async () => messages, getThread: async () => null },
      modelExecutor: new ProviderSummaryExecutor({
        findModel: () => ({ handle, info }),
        expenses: this.#parts.expenses,
        actor: { type: "agent", id: agentId },
      }),
    });
    const { contextWindow } = info;
    const summary = await summarizer.summarizeMessages(messages, { ...summaryOptions, contextWindow });
    // One of them is the summary that there was already.
    return { ...summary, summarizedMessageCount: summarizedMessageCount + Math.max(coveredCount - 1, 0) };
  }

  async #resolveModel(agentId: string, modelId: string): Promise<ResolvedRunModel> {
    const { registry } = this.#parts;
    const agent = await resolveAgentForChatRun(registry, agentId);
    if (!agent) throw new Error(`Agent not found: ${agentId}`);
    await registry.getProviderManager().ensureDefaultProviderReady();
    return prepareRunModel(registry, agent, { modelId: ownModelOf(modelId) });
  }
}
