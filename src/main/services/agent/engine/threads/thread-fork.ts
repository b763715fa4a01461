/*
 * Carries a conversation over into a new one: what the chosen strategy condenses becomes a
 * summary, and the rest goes along word for word, with the attached files, the attached entries
 * and the limits on reading. A preview and the fork itself take their split from the same options,
 * so the estimate is for the work that would be done. The fork first reads, then has the cost
 * approved and the summary written, and looks at the source once more before it stores anything. A
 * refusal or a failed summary therefore leaves no half-made conversation behind.
 */
import { randomUUID } from "node:crypto";
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { ForkThreadRequest } from "../../../../../../shared/agent/agent-requests.ts";
import type { ForkPreview, ForkThreadResult } from "../../../../../../shared/agent/agent-threads.ts";
import type { MessageAttachment } from "../../../../../../shared/agent/message-attachment.ts";
import type { ModelInfo } from "../../../../../../shared/models/model-info.ts";
import { getStaticModelInfo } from "../../../../../../shared/models/static-models.ts";
import type { DatabaseAPI } from "../../../../database/database-api.ts";
import type { HITLAdapter } from "../../../action-registry/hitl-adapter.ts";
import { READS_EVERYTHING, toReadingScope } from "../../../reading-scope/reading-scope.ts";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import {
  estimateForkSummaryCost,
  gateForkSummarizationCost,
} from "../../memory/history/fork/gate-fork-summarization-cost.ts";
import { ThreadForker } from "../../memory/history/fork/thread-forker.ts";
import {
  buildForkSummaryPreview,
  type SummaryOptions,
} from "../../memory/history/summaries/build-fork-summary-preview.ts";
import {
  ConversationSummarizer,
  type ConversationSummary,
} from "../../memory/history/summaries/conversation-summarizer.ts";
import { ProviderSummaryExecutor } from "../../memory/history/summaries/provider-summary-executor.ts";
import type { ThreadMetadata } from "../../memory/threads/agent-thread.ts";
import { admitNamedModel } from "../../runs/admit-named-model.ts";
import { ownModelOf } from "../../runs/own-model-of.ts";
import { prepareRunModel } from "../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../runs/resolve-agent-for-chat-run.ts";
import {
  type ResolvedRunModel,
  resolveModelContextInfo,
  splitQualifiedModelId,
} from "../../runs/resolve-run-model.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";
import { narrowScopeOfTools } from "../chat/narrow-scope-of-tools.ts";
import { resolveRuntimeScopeAuthority } from "../chat/resolve-runtime-scope-authority.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { ThreadAuthority } from "../thread-authority.ts";
import { copyAttachedFiles, nameAttachedFiles } from "./copy-attached-files.ts";
import { type ForkOwner, ForkWriter } from "./fork-writer.ts";
import { nameAttachedEntries } from "./name-attached-entries.ts";
import { type ConversationToFork, readConversationToFork } from "./read-conversation-to-fork.ts";
import type { ThreadSummaries } from "./thread-summaries.ts";

/**
 * What a fork needs of the engine. Narrow picks keep it to reading, describing and publishing
 * where it needs no more.
 */
export interface ThreadForkParts {
  readonly stores: EngineStores;
  readonly summaries: Pick<ThreadSummaries, "describe">;
  readonly publisher: Pick<EnginePublisher, "publish">;
  /**
   * Gives both the agent a summary is paid under and the providers that know the models.
   */
  readonly registry: AgentRegistry;
  readonly expenses: ModelExpenses;
  /** Asks whether a dear summary may be written. */
  readonly approvals: HITLAdapter;
  /**
   * A function, not a number: the threshold is asked for at the time of each summary that has to
   * be written.
   */
  readonly resolveCostPreviewThresholdUsd: () => Promise<number>;
  readonly authority: Pick<ThreadAuthority, "resolveAgentProjectId" | "getParsedThreadScopeLock">;
  readonly database: Pick<DatabaseAPI, "vault">;
  /**
   * Without workspaces, a preview names no files, and the rest of it stays the same.
   */
  readonly workspaces?: Pick<AgentWorkspaces, "open"> | undefined;
}

/**
 * Counts messages kept word for word, for a request that names no number of its own.
 */
const DEFAULT_TAIL = 2;
/**
 * Both the preview and the fork list entries through this limit, so they start from the same ids.
 * Entries beyond it are neither shown nor taken along.
 */
const MOST_ENTRIES = 100;
/** What a conversation may read, and what it reads for each answer. */
const TAKEN_ALONG = ["scopeLock", "collectionGuid", "includedDocumentViewIds"];

/** Goes on with a conversation in a new one, whose model never saw the old one. */
export class ThreadFork {
  readonly #parts: ThreadForkParts;

  constructor(parts: ThreadForkParts) {
    this.#parts = parts;
  }

  /** What it would cost and take along. No key is needed for that. */
  async preview(request: ForkThreadRequest): Promise<ForkPreview> {
    const { sourceThreadId, sourceModelId } = request;
    const options = summaryOptionsOf(request);
    const { stores, workspaces } = this.#parts;
    const conversation = await readConversationToFork(stores, sourceThreadId, options.verbatimTailCount);
    const preview = buildForkSummaryPreview(conversation.messages, options);
    // Looks for facts about the model alone, not for a usable handle, which is why a preview gets
    // by where a fork would fail.
    const info = await this.#findModelInfo(sourceModelId);
    const openWorkspaces = await workspaces?.open();
    // A cost of 0 means that nothing has to be summarized, while null means that the price isn't
    // known, because the model or its estimate is missing. An estimate of exactly 0 stays 0, since
    // only null and undefined fall through to null.
    return {
      summarizedMessageCount: preview.summarizedMessageCount,
      estimatedCostUsd: preview.shouldSummarize
        ? ((info && estimateForkSummaryCost(preview, info)?.expectedUsd) ?? null)
        : 0,
      files: openWorkspaces ? await nameAttachedFiles(openWorkspaces, sourceThreadId) : [],
      entries: await this.#nameEntries(request),
    };
  }

  /** Throws, with nothing written, when the user doesn't want to pay for the summary. */
  async forkThread(request: ForkThreadRequest): Promise<ForkThreadResult> {
    // The order matters: the summary comes before the first write, the thread must exist before
    // files can be copied to its id, and the window is told last, when messages and files are in
    // place.
    const { stores, publisher, summaries } = this.#parts;
    const { sourceThreadId, targetModelId: targetModel, agentId } = request;
    // Noted before the slow part. Together with the second look below, it tells a conversation
    // deleted meanwhile from one that had no stored thread to begin with. The latter isn't refused
    // by that check and goes on with an empty vault id.
    const existed = (await stores.threadManager.get(sourceThreadId)) !== null;
    const conversation = await readConversationToFork(
      stores,
      sourceThreadId,
      summaryOptionsOf(request).verbatimTailCount,
    );
    const { summary, verbatimMessages, summarizedMessageCount, summarizationCostUsd } = await this.#summarize(
      request,
      conversation,
    );
    // Read anew, because asking the user and writing the summary can take long. Vault and metadata
    // are taken from this later state.
    const source = await stores.threadManager.get(sourceThreadId);
    // What was said must not outlive the conversation, without its vault and its limits.
    if (existed && !source) throw new Error(`Thread ${sourceThreadId} was deleted`);
    const owner = { agentId, vaultId: source?.vaultId ?? "" };
    // The entries are looked up before the fork is written, so an error there also leaves nothing
    // behind.
    const memoryWriter = new ForkWriter(stores, owner, await this.#describeEntries(sourceThreadId, owner));
    const { threadId } = await new ThreadForker({ memoryWriter }).fork({
      sourceThreadId,
      summary,
      verbatimMessages,
      targetModel,
      agentId,
      threadMetadata: takeAlong(source?.metadata),
    });
    await copyAttachedFiles(this.#parts.workspaces, { from: sourceThreadId, to: threadId });
    // The forker's id is all that is used of its result. Title and metadata are read back, so the
    // event and the returned summary tell what was really stored.
    const thread = await stores.threadManager.get(threadId);
    if (!thread) throw new Error("Fork thread creation did not return a thread");
    const { title, metadata } = thread;
    publisher.publish(AgentEventType.THREAD_UPDATED, { threadId, title, metadata });
    return {
      newThreadId: threadId,
      newThread: await summaries.describe(thread),
      verbatimMessageCount: verbatimMessages.length,
      summary,
      summarizedMessageCount,
      summarizationCostUsd,
    };
  }

  #listEntries(threadId: string): Promise<string[]> {
    return this.#parts.stores.messageStore.listAttachedBlocks(threadId, { limit: MOST_ENTRIES });
  }

  /** As the user sees them beside the conversation. What models are told of them is decided with each question. */
  async #describeEntries(threadId: string, { vaultId }: ForkOwner): Promise<MessageAttachment[]> {
    const blockIds = await this.#listEntries(threadId);
    // Without a vault there is nowhere to look up titles, so the vault isn't opened at all.
    if (blockIds.length === 0 || !vaultId) return [];
    const entries = nameAttachedEntries(this.#parts.database.vault(vaultId), blockIds, READS_EVERYTHING);
    return entries.map(({ id, title }) => ({ kind: "block", name: title, blockId: String(id) }));
  }

  /** As far as the new model may read them. */
  async #nameEntries({ sourceThreadId: threadId, agentId }: ForkThreadRequest): Promise<string[]> {
    const { stores, authority, database } = this.#parts;
    const blockIds = await this.#listEntries(threadId);
    // A thread that isn't found counts as one without a vault, and the list stays empty.
    const { vaultId = "" } = (await stores.threadManager.get(threadId)) ?? {};
    if (blockIds.length === 0 || !vaultId) return [];
    // Takes the agent of the request, who will go on with the conversation, not the one who led it
    // so far.
    const run = { threadId, vaultId, agentId };
    const scope = await resolveRuntimeScopeAuthority(run, authority);
    // The fields of the run are spread last, so they win over fields of the same name in the
    // resolved scope.
    const reader = toReadingScope(true, narrowScopeOfTools({ ...scope, ...run }, database), vaultId);
    return nameAttachedEntries(database.vault(vaultId), blockIds, reader).map(({ title }) => title);
  }

  /**
   * Splits the messages, has the cost approved and then writes the summary. Errors of the gate
   * pass through to forkThread, which hasn't written anything by then.
   */
  async #summarize(
    request: ForkThreadRequest,
    { messages, coveredCount }: ConversationToFork,
  ): Promise<Omit<ConversationSummary, "summaryTokenCount">> {
    const { sourceThreadId, sourceModelId, agentId, acceptedCostUsd } = request;
    const summaryOptions = summaryOptionsOf(request);
    const preview = buildForkSummaryPreview(messages, summaryOptions);
    const { shouldSummarize, verbatimMessages, summarizedMessageCount } = preview;
    // A conversation that is short enough needs neither a model nor an approval, so it can be
    // forked even if the source model isn't configured.
    if (!shouldSummarize) {
      return { summary: "", verbatimMessages, summarizedMessageCount, summarizationCostUsd: 0 };
    }
    const { model: handle, modelInfo: info } = await this.#resolveModel(agentId, sourceModelId);
    if (!info) throw new Error(`Model ${sourceModelId} is not configured`);
    // Must be awaited before the summarizer runs, as the money is spent there. A cost accepted
    // beforehand is handed on with the request, and the random id stands in for a run, since a
    // fork isn't one.
    await gateForkSummarizationCost({
      preview,
      modelInfo: info,
      sourceThreadId,
      agentId,
      executionId: randomUUID(),
      costPreviewThresholdUsd: await this.#parts.resolveCostPreviewThresholdUsd(),
      acceptedCostUsd,
      hitlAdapter: this.#parts.approvals,
    });
    // The summarizer gets the messages already read instead of a store, so it condenses just what
    // the gate has priced, even if the conversation grows meanwhile.
    const summarizer = new ConversationSummarizer({
      memoryReader: { getMessages: async () => messages, getThread: async () => null },
      modelExecutor: new ProviderSummaryExecutor({
        // The model isn't looked up again: the one that was priced is the one that writes.
        findModel: () => ({ handle, info }),
        expenses: this.#parts.expenses,
        actor: { type: "agent", id: agentId },
      }),
    });
    const { contextWindow } = info;
    // The later spread adds the context window of the model to the options used for the split. In
    // the result below, the count replaces the summarizer's own: with 10 messages summarized, one
    // of them an older summary covering 30, it is 10 + 29 = 39. With nothing covered, the lower
    // bound of 0 keeps it at 10.
    const summary = await summarizer.summarizeMessages(messages, { ...summaryOptions, contextWindow });
    // One of them is the summary that there was already.
    return { ...summary, summarizedMessageCount: summarizedMessageCount + Math.max(coveredCount - 1, 0) };
  }

  /**
   * Prepares the model as for a run of the agent, so an unknown agent fails here, before the user
   * is asked about costs.
   */
  async #resolveModel(agentId: string, modelId: string): Promise<ResolvedRunModel> {
    const { registry } = this.#parts;
    const agent = await resolveAgentForChatRun(registry, agentId);
    if (!agent) throw new Error(`Agent not found: ${agentId}`);
    return prepareRunModel(registry, agent, { modelId: ownModelOf(modelId) });
  }

  /**
   * Gives undefined for an unknown model instead of throwing, which a preview shows as an unknown
   * price. The providers have to be ready first, since the steps after that ask them.
   */
  async #findModelInfo(modelId: string): Promise<ModelInfo | undefined> {
    const providers = this.#parts.registry.getProviderManager();
    await providers.ensureProvidersInitialized();
    admitNamedModel(providers, modelId);
    const { modelId: ownId, providerId } = splitQualifiedModelId(modelId, providers);
    // As long as its key is locked away, a provider serves no models.
    const staticId = ownId.slice(ownId.indexOf("/") + 1);
    // The static list is asked by the name after the first slash: "a/b/c" becomes "b/c". Without a
    // slash, indexOf gives -1, and the slice from 0 keeps the whole name.
    return resolveModelContextInfo(providers, ownId, providerId).modelInfo ?? getStaticModelInfo(staticId);
  }
}

/**
 * Copies the listed keys alone, so other metadata of the source stays behind. Missing and falsy
 * values are left out, but an empty list is truthy and goes along.
 */
function takeAlong(metadata: ThreadMetadata = {}): ThreadMetadata {
  return Object.fromEntries(TAKEN_ALONG.flatMap((key) => (metadata[key] ? [[key, metadata[key]]] : [])));
}

/**
 * The one place for defaults, used by the preview, the reading and the summary. If they differed,
 * the messages read wouldn't fit the split. A tail of 0 is kept, as defaults replace undefined
 * alone.
 */
function summaryOptionsOf({ sourceModelId: modelId, options = {} }: ForkThreadRequest) {
  const { summaryStrategy: strategy = "hybrid", verbatimTailCount = DEFAULT_TAIL } = options;
  return { modelId, strategy, verbatimTailCount } satisfies SummaryOptions;
}
