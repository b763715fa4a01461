import type { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { AgentProviders } from "../../../../../shared/agent/agent-providers.ts";
import type {
  BranchThreadRequest,
  ForkThreadRequest,
  GetHistoryRequest,
  ListThreadsRequest,
  UpdateThreadRequest,
} from "../../../../../shared/agent/agent-requests.ts";
import type {
  ActiveChat,
  AgentThreadSummary,
  ForkPreview,
  ForkThreadResult,
  HistoryMessage,
  ThreadHistoryPage,
  ThreadListPage,
} from "../../../../../shared/agent/agent-threads.ts";
import type { SerializedContext } from "../../../../../shared/agent/error-notification.ts";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLResponse } from "../../../../../shared/agent/hitl-request.ts";
import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { textOf } from "../../../../../shared/values.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../libs/mask-secrets.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import type { HITLManager } from "../approvals/hitl-manager.ts";
import type { AgentVersionInfo } from "../events/agent-version-info.ts";
import { type ReplyTarget, ReplyTargetSchema } from "../jobs/owed-reply.ts";
import type { MessagePosition } from "../memory/history/message-position.ts";
import type { ThreadScopeLock } from "../memory/scope/thread-scope-lock.ts";
import type { AgentThread, ThreadMetadata } from "../memory/threads/agent-thread.ts";
import type { MetadataPatch } from "../memory/threads/thread-manager.ts";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { listActiveChats } from "./active-chats.ts";
import type { AgentEngineOptions } from "./agent-engine-options.ts";
import { buildEngineParts } from "./build-engine-parts.ts";
import { AnswerDraft, type DraftedAnswer } from "./chat/answer-draft.ts";
import type { ExternalHistory, ExternalHistoryOptions } from "./chat/hydrate-external-history.ts";
import { offerEarlierAttachments, type WantedAnswer } from "./chat/offer-earlier-attachments.ts";
import { JobEvents } from "./jobs/job-events.ts";
import { OPEN_STATUSES } from "./jobs/job-manager.ts";
import type { ListedAgents, ListedWorkflow } from "./threads/assistant-directory.ts";
import type {
  ConnectionAgentConfig,
  ConnectionAgentConfigPatch,
} from "./threads/connection-agent-settings.ts";
import type { NewThreadRequest } from "./threads/thread-desk.ts";
import type { MemoryToClear } from "./threads/thread-endings.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "./turns/external-runtime-turn.ts";
import type { Question } from "./turns/write-question.ts";

export interface WorkflowRequest {
  readonly workflowId: string;
  readonly input?: unknown;
}

export interface JobOrigin {
  /** Who is asked when only a person can help. */
  readonly contextMetadata?: SerializedContext | undefined;
  /** Of a workflow: the conversation that wants to know what it finds out, and with which its job is deleted. */
  readonly threadId?: string | undefined;
  /** Of a workflow: its vault, scope, conversation and agent, and the answer during which it was called. */
  readonly context?: Readonly<Record<string, unknown>>;
  /** Until the answer was sent there. */
  readonly replyTo?: ReplyTarget | undefined;
}

const JOB_SOURCE = "agent";

/** Runs the assistant's conversations: one answer at a time, each a job that outlives the process. */
export class AgentEngine {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");
  readonly #options: AgentEngineOptions;
  readonly #parts: ReturnType<typeof buildEngineParts>;
  #unbind: (() => void) | undefined;
  #isInitialized = false;

  constructor(options: AgentEngineOptions) {
    this.#options = options;
    this.#parts = buildEngineParts(options);
  }

  // Lifecycle

  /** Goes on with whatever was interrupted. */
  async initialize(): Promise<void> {
    if (this.#isInitialized) return;
    const { jobManager, jobRunner } = this.#parts;
    const { actionRegistry, executionStore } = this.#options;
    await jobManager.initialize();
    // What was put aside looks anew whether it can begin.
    for (const id of await executionStore.listPutAside()) await jobManager.resume(id, undefined);
    // From here on nothing fails: an engine that listens also works.
    const stopFollowingAnswers = this.#bindHITLResponses();
    const jobEvents = new JobEvents({ ...this.#options, ...this.#parts });
    jobManager.on("execute", (execution) => void jobRunner.execute(execution));
    // It stays: a run that outlives the engine changes nothing of which its job doesn't know.
    actionRegistry.setChangeWitness((...change) => jobRunner.noteChange(...change));
    this.#unbind = () => {
      stopFollowingAnswers();
      jobEvents.dispose();
    };
    jobManager.start();
    this.#isInitialized = true;
  }

  /** An answer that is being written begins anew at the next start. What was said can still be kept. */
  expectEnd(): void {
    const { jobManager } = this.#parts;
    jobManager.stop();
    jobManager.removeAllListeners("execute");
  }

  async cleanup(): Promise<void> {
    this.expectEnd();
    this.#parts.answers.dispose();
    this.#unbind?.();
    this.#isInitialized = false;
  }

  /** An answer wakes the run that was put aside for it. */
  #bindHITLResponses(): () => void {
    return this.#options.eventBus.subscribe(HITLEventType.REQUEST_RESPONDED, async (event: BusEvent) => {
      const { response } = event.data as { readonly response?: HITLResponse };
      const executionId = event.executionId ?? response?.executionId;
      if (!executionId) {
        this.#logger.warn("HITL response missing executionId", { event });
        return;
      }
      try {
        await this.#parts.jobManager.resume(executionId, response ?? {});
      } catch (error) {
        this.#logger.warn("Auto-resume failed after HITL response", { executionId, error: messageOf(error) });
      }
    });
  }

  getHITLManager(): HITLManager {
    return this.#options.hitlManager;
  }

  getProviderManager(): ProviderManager {
    return this.#options.agentRegistry.getProviderManager();
  }

  get isDegraded(): boolean {
    return this.#options.agentRegistry.isDegraded;
  }

  resolveVersionInfo(agentId?: string): AgentVersionInfo {
    return this.#parts.publisher.resolveVersionInfo(agentId);
  }

  publish(type: AgentEventType, data: unknown, agentId?: string): void {
    this.#parts.publisher.publish(type, data, agentId);
  }

  // Answers

  /** Has a message answered in its turn. Gives the id of the answer. */
  async submitChat(request: StreamChatRequest, contextMetadata?: SerializedContext): Promise<string> {
    if (request.threadId) await this.#parts.stores.threadManager.touch(request.threadId);
    const { data: replyTo } = ReplyTargetSchema.safeParse(request.context?.metadata);
    return this.#submit("chat", { ...request }, { contextMetadata, replyTo });
  }

  async submitWorkflow({ workflowId, input }: WorkflowRequest, origin: JobOrigin = {}): Promise<string> {
    const replyTo = await this.#findReplyTarget(origin.context?.runExecutionId);
    return this.#submit("workflow", { workflowId, input }, { ...origin, replyTo });
  }

  /** False where there is nothing to cancel any more. */
  cancelExecution(executionId: string): Promise<boolean> {
    return this.#parts.jobManager.cancel(executionId);
  }

  /** Whether an execution that has not ended belongs to this conversation. */
  async isWantedIn(threadId: string | undefined, executionId: string): Promise<boolean> {
    if (threadId === undefined) return false;
    const open = await this.#options.executionStore.getJobsByThread(threadId, OPEN_STATUSES);
    return open.some(({ id }) => id === executionId);
  }

  listActiveChats(): Promise<ActiveChat[]> {
    const { stores, answers, jobManager: jobs } = this.#parts;
    const { threadManager } = stores;
    return listActiveChats({ store: this.#options.executionStore, jobs, threadManager, answers });
  }

  /** For an answer that is written elsewhere. Gives what ends it. */
  markThreadChatActive(threadId: string): () => void {
    return this.#parts.settlements.markThreadChatActive(threadId);
  }

  /** Resolves when no answer is wanted or written in the conversation. */
  waitForThreadChatSettlement(threadId: string): Promise<void> {
    return this.#parts.settlements.waitForThreadChatSettlement(threadId);
  }

  async #submit(
    type: "chat" | "workflow",
    input: Readonly<Record<string, unknown>>,
    metadata: JobOrigin,
  ): Promise<string> {
    const { jobManager } = this.#parts;
    return (await jobManager.submit({ type, source: JOB_SOURCE, input, metadata: { ...metadata } })).id;
  }

  // Programs outside that answer in the assistant's place

  /** What such a program is told of a conversation that it goes on with. */
  hydrateThreadHistoryWithReceipt(
    threadId: string,
    options?: ExternalHistoryOptions,
  ): Promise<ExternalHistory> {
    return this.#parts.chats.hydrateThreadHistoryWithReceipt(threadId, options);
  }

  /** What such a program is told of what was attached to earlier questions. */
  tellEarlierAttachments(answer: Omit<WantedAnswer, "inputBudget">, hasTool: HasTool): Promise<string> {
    const { stores } = this.#parts;
    // It sees all of its tools from the start.
    const tools = { hasTool, load: () => {} };
    const inputBudget = Number.POSITIVE_INFINITY;
    return offerEarlierAttachments(tools, { ...answer, inputBudget }, { ...this.#options, stores });
  }

  persistExternalQuestion(question: Question): Promise<MessagePosition | undefined> {
    return this.#parts.turnKeeper.persistExternalQuestion(question);
  }

  /** Keeps what such a program writes while it still writes. */
  draftExternalAnswer(answer: DraftedAnswer): AnswerDraft {
    return new AnswerDraft(this.#parts.stores, answer);
  }

  persistExternalRuntimeTurn(turn: ExternalRuntimeTurnPersistenceInput): Promise<void> {
    return this.#parts.turnKeeper.persistExternalRuntimeTurn(turn);
  }

  // Conversations

  getThread(threadId: string, vaultId?: string): Promise<AgentThreadSummary | null> {
    return this.#parts.desk.getThread(threadId, vaultId);
  }

  listThreads(request: ListThreadsRequest, agentId?: string): Promise<ThreadListPage> {
    return this.#parts.desk.listThreads(request, agentId);
  }

  listThreadsForVault(request: ListThreadsRequest): Promise<ThreadListPage> {
    return this.#parts.desk.listThreadsForVault(request);
  }

  createThread(request: NewThreadRequest): Promise<AgentThreadSummary> {
    return this.#parts.desk.createThread(request);
  }

  updateThread(request: UpdateThreadRequest): Promise<AgentThreadSummary> {
    return this.#parts.desk.updateThread(request);
  }

  clearMemory(request: MemoryToClear): Promise<void> {
    return this.#parts.endings.clearMemory(request);
  }

  getHistory(request: GetHistoryRequest): Promise<ThreadHistoryPage> {
    return this.#parts.history.getHistory(request);
  }

  getToolResults(executionId: string): Promise<Readonly<Record<string, unknown>>> {
    return this.#parts.history.getToolResults(executionId);
  }

  /** What an answer promises goes where the answer goes. */
  async #findReplyTarget(executionId: unknown): Promise<ReplyTarget | undefined> {
    if (typeof executionId !== "string") return undefined;
    const run = await this.#options.executionStore.getJob(executionId);
    return ReplyTargetSchema.safeParse(run?.metadata?.replyTo).data;
  }

  /** What an answer cites, by the handles in its text. The answer may still be on its way into the conversation. */
  async getSources(threadId: string, executionId: string): Promise<HistoryMessage["sources"]> {
    await this.#parts.jobManager.waitForEnd(executionId);
    return this.#parts.history.getSources(threadId, executionId);
  }

  /** Nothing as long as the answer is wanted or written. Fails where there will be none. */
  async findAnswer(threadId: string, executionId: string): Promise<string | undefined> {
    const text = await this.#parts.history.findAnswer(threadId, executionId);
    if (text !== undefined) return text;
    const { status, type, error } = (await this.#options.executionStore.getJob(executionId)) ?? {};
    if (status && OPEN_STATUSES.includes(status)) return undefined;
    // A workflow that was cancelled has nothing to say.
    if (status === "completed" || type === "workflow") return "";
    throw new Error(maskSecrets(textOf(error?.message)) || "There is no answer", { cause: error });
  }

  branchThread(request: BranchThreadRequest): Promise<AgentThreadSummary> {
    return this.#parts.endings.branchThread(request);
  }

  /** Throws, with nothing written, when the user doesn't want to pay for the summary. */
  forkThread(request: ForkThreadRequest): Promise<ForkThreadResult> {
    return this.#parts.fork.forkThread(request);
  }

  /** What `forkThread` would cost and take along. */
  previewFork(request: ForkThreadRequest): Promise<ForkPreview> {
    return this.#parts.fork.preview(request);
  }

  deleteThreads(threadIds: readonly string[]): Promise<void> {
    return this.#parts.endings.deleteThreads(threadIds);
  }

  stopAnswers(threadIds: readonly string[]): Promise<void> {
    return this.#parts.endings.stopAnswers(threadIds);
  }

  stopAllAnswers(): Promise<void> {
    return this.#parts.endings.stopAllAnswers();
  }

  // Who is at hand

  getProviders(includeModels?: boolean): AgentProviders {
    return this.#parts.directory.getProviders(includeModels);
  }

  getAgents(includeDetails?: boolean, vaultId?: string, projectId?: string): ListedAgents {
    return this.#parts.directory.getAgents(includeDetails, vaultId, projectId);
  }

  getWorkflows(includeDetails?: boolean): { readonly workflows: readonly ListedWorkflow[] } {
    return this.#parts.directory.getWorkflows(includeDetails);
  }

  getConnectionAgentConfig(vaultId: string): Promise<ConnectionAgentConfig> {
    return this.#parts.connectionAgents.getConnectionAgentConfig(vaultId);
  }

  setConnectionAgentConfig(agentId: string, patch: ConnectionAgentConfigPatch): Promise<void> {
    return this.#parts.connectionAgents.setConnectionAgentConfig(agentId, patch);
  }

  // What conversations are bound to

  getThreadMetadata(threadId: string): Promise<ThreadMetadata | null> {
    return this.#parts.authority.getThreadMetadata(threadId);
  }

  updateThreadMetadata(threadId: string, patch: MetadataPatch): Promise<void> {
    return this.#parts.authority.updateThreadMetadata(threadId, patch);
  }

  getParsedThreadScopeLock(threadId: string): Promise<ThreadScopeLock | null> {
    return this.#parts.authority.getParsedThreadScopeLock(threadId);
  }

  resolveThreadAuthorityVaultId(thread: Pick<AgentThread, "vaultId">, vaultId: string): string {
    return this.#parts.authority.resolveThreadAuthorityVaultId(thread, vaultId);
  }

  requireThreadAgentBinding(threadId: string): Promise<{ readonly creatorAgentId: string | null }> {
    return this.#parts.authority.requireThreadAgentBinding(threadId);
  }

  resolveAgentProjectId(agentId: string | undefined, vaultId?: string): Promise<string | null> {
    return this.#parts.authority.resolveAgentProjectId(agentId, vaultId);
  }
}
