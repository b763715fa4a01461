/*
 * Joins the compaction command to the real parts of the application: the thread, its agent, the
 * model that should write the summary and the costs of that model. A request is first checked
 * against the thread and its vault, then given to a CompactCommandHandler, which calls back into
 * #compact once the conversation has settled. There the agent and model are resolved, the history
 * budget is computed from them, and a ThreadCompactor is built for this one command. Two abort
 * signals run through it all: the caller's, which also ends the wait, and one that ends the
 * model's work with the compaction.
 */
import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import { rejectOnAbort } from "../../../../../libs/reject-on-abort.ts";
import type { ActionInvocationContext } from "../../../../action-registry/action-definition.ts";
import { DEFAULT_AGENT_ID } from "../../../agents/agent-configuration.ts";
import type { AgentRegistry } from "../../../agents/agent-registry.ts";
import type { ResolvedAgent } from "../../../agents/resolved-agent.ts";
import { ownModelOf } from "../../../runs/own-model-of.ts";
import { prepareRunModel } from "../../../runs/prepare-run-model.ts";
import { resolveAgentForChatRun } from "../../../runs/resolve-agent-for-chat-run.ts";
import type { ResolvedRunModel } from "../../../runs/resolve-run-model.ts";
import { validateThreadVaultAuthority } from "../../../runs/validate-thread-vault-authority.ts";
import type { ModelExpenses } from "../../../usage/model-expenses.ts";
import { MessageStore } from "../../messages/message-store.ts";
import type { AgentThread } from "../../threads/agent-thread.ts";
import { ThreadManager } from "../../threads/thread-manager.ts";
import { computeContextBudget } from "../budget/compute-context-budget.ts";
import type { CheckpointSummarizer } from "../checkpoints/checkpoint-summarizer.ts";
import { SummaryCheckpointStore } from "../checkpoints/summary-checkpoint-store.ts";
import { buildSummaryCheckpointSummarizer } from "../summaries/build-summary-checkpoint-summarizer.ts";
import { ProviderSummaryExecutor } from "../summaries/provider-summary-executor.ts";
import { summaryTokensFor } from "../summaries/summary-tokens-for.ts";
import { CommandArtifactStore } from "./command-artifact-store.ts";
import {
  CompactCommandHandler,
  type CompactCommandHandlerParts,
  type CompactCommandResult,
  type CompactRequest,
} from "./compact-command-handler.ts";
import { type CompactionRequest, type CompactionResult, ThreadCompactor } from "./thread-compactor.ts";

/**
 * Without a modelId the model of the conversation is used, or the agent's where the conversation
 * has none of its own.
 */
export interface ContextCompactionRequest extends CompactRequest {
  readonly modelId?: string | undefined;
  readonly providerId?: string | undefined;
}

export interface ContextCompactionParts extends Pick<CompactCommandHandlerParts, "waitForThreadSettlement"> {
  readonly connection: QueryConnection;
  readonly registry: AgentRegistry;
  readonly expenses: ModelExpenses;
}

/**
 * Two minutes for a summary, after which the compaction is marked as failed and the model's
 * request is ended.
 */
const SUMMARY_TIMEOUT_MS = 120_000;
const GENERATOR = "agent-engine-manual-compact";

/** Compacts conversations with the models that they are held with. */
export class ContextCompaction {
  readonly #parts: ContextCompactionParts;
  readonly #messageStore: MessageStore;
  readonly #checkpointStore: SummaryCheckpointStore;
  readonly #commandArtifactStore: CommandArtifactStore;

  /**
   * The stores live as long as this object and share one connection, while the handler and the
   * compactor are made anew for each command.
   */
  constructor(parts: ContextCompactionParts) {
    this.#parts = parts;
    this.#messageStore = new MessageStore(parts.connection);
    this.#checkpointStore = new SummaryCheckpointStore(parts.connection);
    this.#commandArtifactStore = new CommandArtifactStore(parts.connection);
  }

  /**
   * An unknown thread or one of another vault makes this reject before any command is recorded.
   * Errors from the wait or from #compact come back as a result with the status failed.
   */
  async compactThreadContext(
    request: ContextCompactionRequest,
    invocationId: string | null,
    actionContext: Pick<ActionInvocationContext, "ctx" | "abortSignal">,
  ): Promise<CompactCommandResult> {
    const { threadId } = request;
    // Without a signal from the caller, one that never aborts takes its place, so the code below
    // needs no special case.
    const stopped = actionContext.abortSignal ?? new AbortController().signal;
    const thread = await new ThreadManager(this.#parts.connection).get(threadId);
    if (!thread) throw new Error(`Thread ${threadId} not found`);
    // Has to come before the handler is used, so that a request from another vault leaves no
    // record and reaches no model.
    validateThreadVaultAuthority(thread, { actionContext });
    const handler = new CompactCommandHandler({
      commandArtifactStore: this.#commandArtifactStore,
      // An answer may wait for a person for a day.
      waitForThreadSettlement: (id) => rejectOnAbort(stopped, () => this.#parts.waitForThreadSettlement(id)),
      compactThread: (command) => this.#compact(thread, request, command, stopped),
    });
    return handler.compactThreadContext({ request, invocationId });
  }

  /**
   * Called by the handler after the wait, inside its try, so an error thrown here ends up as the
   * failureReason of the command.
   */
  async #compact(
    thread: AgentThread,
    request: ContextCompactionRequest,
    command: Omit<CompactionRequest, "historyBudget">,
    stopped: AbortSignal,
  ): Promise<CompactionResult> {
    // An empty creatorAgentId counts as none too, as || passes over an empty string where ?? would
    // keep it.
    const agentId = thread.creatorAgentId || DEFAULT_AGENT_ID;
    const agent = await resolveAgentForChatRun(this.#parts.registry, agentId);
    if (!agent) throw new Error(`Agent not found: ${agentId}`);
    const resolved = await this.#resolveModel(thread, agent, request, stopped);
    // Used twice: it decides which messages are still sent, and it sets how long the summary may
    // become.
    const historyBudget = budgetOf(agent, resolved);
    const { providerId, modelInfoSource } = resolved;
    // Belongs to this one attempt. Joined with the caller's signal, it stops the model's request
    // either when the user stops the command or when the compaction is over for whatever reason.
    const ended = new AbortController();
    const signal = AbortSignal.any([ended.signal, stopped]);
    // Built for each command, because its summarizer is bound to the model, budget and signal of
    // this attempt.
    const compactor = new ThreadCompactor({
      messageStore: this.#messageStore,
      checkpointStore: this.#checkpointStore,
      commandArtifactStore: this.#commandArtifactStore,
      summarizer: this.#buildSummarizer(agent, resolved, historyBudget, signal),
      summarizerTimeoutMs: SUMMARY_TIMEOUT_MS,
      generator: GENERATOR,
      generatorMetadata: {
        modelId: resolved.model.modelId,
        modelInfoSource,
        ...(providerId !== null && { providerId }),
      },
    });
    try {
      // The await is needed: without it the finally block would run as soon as the promise was
      // returned, and the summary would be aborted while it was being written.
      return await compactor.compactThread({ ...command, historyBudget });
    } finally {
      // Nobody waits for a summary that took too long.
      ended.abort();
    }
  }

  #resolveModel(
    { metadata }: AgentThread,
    agent: ResolvedAgent,
    { modelId, providerId }: ContextCompactionRequest,
    stopped: AbortSignal,
  ): Promise<ResolvedRunModel> {
    // A thread held with an outside program has a _model like "external:terminal-1", for which
    // ownModelOf gives nothing. Its metadata is then held back, and prepareRunModel falls back on
    // the agent's model unless the request names one.
    const conversation = ownModelOf(metadata._model) ? metadata : undefined;
    return prepareRunModel(this.#parts.registry, agent, { modelId, providerId, conversation }, stopped);
  }

  #buildSummarizer(
    agent: ResolvedAgent,
    { model: handle, modelInfo: info }: ResolvedRunModel,
    historyBudget: number,
    signal: AbortSignal,
  ): CheckpointSummarizer | undefined {
    // A summarizer needs the model's info beside its handle. The error is caught by the handler
    // and recorded as the reason of the failure.
    if (!info) throw new Error(`Model ${handle.modelId} is not configured`);
    const model = { handle, info };
    return buildSummaryCheckpointSummarizer({
      model,
      executor: new ProviderSummaryExecutor({
        // Answers with the model resolved above whatever it is asked for, so the summary is
        // written by the same model that the budget was computed for.
        findModel: () => model,
        expenses: this.#parts.expenses,
        actor: { type: "agent", id: agent.config.id },
      }),
      maxSummaryTokens: summaryTokensFor(historyBudget),
      signal,
    });
  }
}

/**
 * Works out how many tokens of history the agent's settings and the chosen model leave room for.
 */
function budgetOf({ config }: ResolvedAgent, resolved: ResolvedRunModel): number {
  const { model, modelInfo = null, modelInfoSource: metadataSource, providerId } = resolved;
  // No answer is being prepared here, so system prompt, user message and tools are given as 0
  // tokens and take nothing from the window.
  const { memoryBudget } = computeContextBudget({
    modelId: model.modelId,
    providerId,
    metadataSource,
    model: modelInfo,
    agentContextWindow: config.contextWindow,
    memoryConfig: config.memoryConfig,
    runNeeds: { systemPromptTokens: 0, currentUserMessageTokens: 0, toolCatalogTokens: 0 },
  });
  return memoryBudget.historyBudget;
}
