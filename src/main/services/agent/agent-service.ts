import type { CreateThreadRequest } from "../../../../shared/agent/agent-requests.ts";
import type { AgentThreadSummary, HistoryMessage } from "../../../../shared/agent/agent-threads.ts";
import type { StreamChatRequest, StreamChatResult } from "../../../../shared/agent/stream-chat.ts";
import type { CatalogProviderManager } from "../model-catalog/sources/catalog-provider-manager.ts";
import type { AgentRegistry } from "./agents/agent-registry.ts";
import type { HITLManager } from "./approvals/hitl-manager.ts";
import type { OpenAttachmentServices } from "./attachments/open-attachment-services.ts";
import type {
  ConnectionAgentConfig,
  ConnectionAgentConfigPatch,
} from "./engine/threads/connection-agent-settings.ts";
import type { OwedReply } from "./jobs/owed-reply.ts";
import type { WiderScope } from "./memory/scope/follow-project.ts";
import type { ThreadWithScope } from "./memory/scope/list-threads-with-scope.ts";
import type { ThreadMetadata } from "./memory/threads/agent-thread.ts";
import type { ThreadManager } from "./memory/threads/thread-manager.ts";

interface ProviderManagerOwner {
  /** Undefined until the providers have been set up. */
  getProviderManager?(): CatalogProviderManager | undefined;
}

/** The part of the engine that knows its conversations. */
interface ThreadMetadataSource {
  getThreadMetadata(threadId: string): Promise<ThreadMetadata | null>;
  openThreads?(): Promise<Pick<ThreadManager, "get">>;
  /** Resolves when no answer is being written in the conversation. */
  waitForThreadChatSettlement?(threadId: string): Promise<void>;
}

/** Answers what programs outside ask of a vault. */
export interface ConnectionAgent {
  readonly agentId: string;
  readonly vaultId: string;
}

/** What others need of the subsystem that runs the application's assistant. */
export interface AgentService extends ProviderManagerOwner {
  /** Runs the conversations. */
  readonly engine?: ThreadMetadataSource & ProviderManagerOwner;
  /** Goes on with what the application's last end interrupted. Never fails. */
  resume?(): Promise<void>;
  /** Has a message answered. What becomes of it is told on the bus, under the id of the execution. */
  streamChat?(request: StreamChatRequest): Promise<StreamChatResult>;
  /** False where there is nothing to cancel any more. */
  cancelExecution?(executionId: string): Promise<boolean>;
  /** What an answer cites, by the handles in its text. */
  getSources?(threadId: string, executionId: string): Promise<HistoryMessage["sources"]>;
  /** The answers that chats outside the application still wait for, the oldest first. */
  listOwedReplies?(): Promise<readonly OwedReply[]>;
  /** The answer was sent to the chat that waited for it. */
  noteReply?(executionId: string): Promise<void>;
  /** Nothing as long as the answer is wanted or written. Fails where there will be none. */
  findAnswer?(threadId: string, executionId: string): Promise<string | undefined>;
  createThread?(request: CreateThreadRequest): Promise<AgentThreadSummary>;
  archiveThread?(threadId: string): Promise<void>;
  /** The model that answers next in a conversation, once it has one. */
  findThreadModel?(threadId: string): Promise<string | undefined>;
  /** The one that a person has chosen for it. */
  findChosenModel?(threadId: string): Promise<string | undefined>;
  /** Has a conversation go on with a model. */
  keepThreadModel?(threadId: string, modelId: string): Promise<AgentThreadSummary>;
  /** The conversation that goes on in a chat outside the application. */
  findThreadBySessionKey?(vaultId: string, agentId: string, sessionKey: string): Promise<string | undefined>;
  /** Who answers what comes from outside into the user's vault. */
  getOrCreateConnectionAgent?(): Promise<ConnectionAgent | undefined>;
  getConnectionAgentConfig?(vaultId: string): Promise<ConnectionAgentConfig>;
  setConnectionAgentConfig?(agentId: string, patch: ConnectionAgentConfigPatch): Promise<void>;
  /** What keeps the files that go with messages, also those for programs outside. */
  openAttachmentServices?(): Promise<OpenAttachmentServices>;
  /** Whether the assistant has no model to work with. */
  isDegraded?(): Promise<boolean>;
  /** The agents that can run. They are read when somebody first asks. */
  getAgentRegistry?(): Promise<AgentRegistry>;
  /** Has the agent of a project run as it is stored from now on. */
  removeProjectAgentById?(agentId: string): Promise<void>;
  listThreadsByAgentForVault?(
    vaultId: string,
    agentId: string,
    status: "active",
  ): Promise<readonly ThreadWithScope[]>;
  /** Lets the conversations of a project read what the user has just opened to them. */
  widenProjectThreads?(vaultId: string, projectId: number, wider: WiderScope): Promise<void>;
  /** For when all conversations are deleted. Resolves once nothing more is written down of them. */
  stopAllAnswers?(): Promise<void>;
  /** Resolves once none of them is written any more. */
  stopAnswersOfAgent?(agentId: string): Promise<void>;
  /** Deletes all conversations with an agent and what was said in them. */
  deleteThreadsOfAgent?(agentId: string): Promise<void>;
  /** Lets the assistant find its models anew, where it has any. Never fails. */
  refreshProviders?(reason: string, details?: Readonly<Record<string, unknown>>): Promise<boolean>;
  /** Has the assistant's models found, unless that is done, and announces them. Never fails. */
  wakeProviders?(): Promise<void>;
  /** Puts questions to the user. */
  getHITLManager?(): Promise<HITLManager>;
  /** Takes the answer that the user gives through a chat bot. */
  respondToConnectionHITL?(requestId: string, accepted: boolean): Promise<void>;
  /** Releases the assistant's databases. */
  cleanup(): Promise<void>;
}
