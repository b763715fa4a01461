import { AgentEventType } from "../agent/agent-event-type.ts";

/** What the window asks the assistant. */
export const AgentIpcChannel = {
  /** Takes a `StreamChatRequest`. The answer follows on the stream's channels. */
  STREAM_CHAT: "agent:stream-chat",
  CANCEL_EXECUTION: "agent:cancel-execution",
  /** The answers that are wanted or written, as `ActiveChat`. */
  LIST_ACTIVE_CHATS: "agent:list-active-chats",
  /** Carries an `AppStateSnapshot`: what the user has before them, for the assistant to know. */
  NOTE_APP_STATE: "agent:note-app-state",
  LIST_THREADS: "agent:list-threads",
  /** Finds what was said in conversations, as `FoundConversation`. */
  FIND_SAID: "agent:find-said",
  GET_THREAD: "agent:get-thread",
  CREATE_THREAD: "agent:create-thread",
  UPDATE_THREAD: "agent:update-thread",
  DELETE_THREADS: "agent:delete-threads",
  /** What can go along with them, and what stays of them, as `ThreadDeletionPreview`. */
  PREVIEW_THREAD_DELETION: "agent:preview-thread-deletion",
  /** Begins a conversation with all that was said before one message. The former one is archived. */
  BRANCH_THREAD: "agent:branch-thread",
  /** Goes on in a new conversation with a model of another provider. */
  FORK_THREAD: "agent:fork-thread",
  /** What that would cost and take along, as `ForkPreview`. */
  PREVIEW_FORK: "agent:preview-fork",
  GET_HISTORY: "agent:get-history",
  /** What the tools of an answer gave back, by the ids of their calls. */
  GET_TOOL_RESULTS: "agent:get-tool-results",
  /** What the agent of a project has written, as `ConversationFile`. */
  LIST_WRITTEN_FILES: "agent:list-written-files",
  /** What the assistant can still read of all that was attached to a conversation, as `MessageAttachment`. */
  LIST_ATTACHED_FILES: "agent:list-attached-files",
  /** A file that went with a question, by its grant: a `ConversationFile`, or null. */
  FIND_ATTACHED_FILE: "agent:find-attached-file",
  /** The same as an `AttachedFile`. */
  READ_ATTACHED_FILE: "agent:read-attached-file",
  /** Which of the entries that are attached to a message its conversation may not read, as `{ blockIds }`. */
  FIND_UNREADABLE_BLOCKS: "agent:find-unreadable-blocks",
  /** What agents and programs outside have changed in a vault, as `AgentChangePage`. */
  LIST_CHANGES: "agent:list-changes",
  /** What the assistant remembers of a vault beyond conversations, as `RememberedFact`. */
  LIST_FACTS: "agent:list-facts",
  FORGET_FACT: "agent:forget-fact",
  /** Which conversations go when a copy is put back, as `ReplacedConversations`. */
  LIST_REPLACED_CONVERSATIONS: "agent:list-replaced-conversations",
  /** Puts the conversations of a copy in the place of those with its agent. */
  RESTORE_CONVERSATIONS: "agent:restore-conversations",
  DELETE_CONVERSATION_COPY: "agent:delete-conversation-copy",
  /** Those of conversations with agents that are gone, as `ConversationCopy`. */
  LIST_COPIES_OF_DELETED_AGENTS: "agent:list-copies-of-deleted-agents",
  /** What models have cost, as `Spending`. */
  GET_SPENDING: "agent:get-spending",
  GET_PROVIDERS: "agent:get-providers",
  /** Looks anew which models the server on this computer has. */
  REFRESH_LOCAL_SERVER: "agent:refresh-local-server",
  GET_LOCAL_SERVER_CONFIG: "agent:get-local-server-config",
  SET_LOCAL_SERVER_CONFIG: "agent:set-local-server-config",
  /** Where that server answers. An empty address is the usual one. */
  SET_LOCAL_SERVER_ADDRESS: "agent:set-local-server-address",
  LIST_AGENTS: "agent:list-agents",
  CREATE_AGENT: "agent:create-agent",
  UPDATE_AGENT: "agent:update-agent",
  DELETE_AGENT: "agent:delete-agent",
  /** The questions that wait for the user. */
  HITL_GET_PENDING: "agent:hitl-get-pending",
  HITL_GET_WHOLE_FACT: "agent:hitl-get-whole-fact",
  HITL_RESPOND: "agent:hitl-respond",
  HITL_CANCEL: "agent:hitl-cancel",
  /** Has an agent ask again before it does something. */
  TAKE_BACK_STANDING_APPROVAL: "agent:take-back-standing-approval",
} as const;

export const AgentRendererChannel = {
  /** Carries an `AgentStatus`. */
  STATUS_CHANGED: "agent:status-changed",
  /** Names the `provider` on the internet that has just got texts. */
  TEXTS_SENT: "agent:texts-sent",
} as const;

/** What the engine tells of conversations and runs, beside the answers that stream. */
export const AGENT_RENDERER_EVENT_CHANNELS: Readonly<Partial<Record<AgentEventType, string>>> = {
  [AgentEventType.THREAD_UPDATED]: AgentEventType.THREAD_UPDATED,
  [AgentEventType.MEMORY_CLEARED]: AgentEventType.MEMORY_CLEARED,
  [AgentEventType.EXECUTION_QUEUED]: AgentEventType.EXECUTION_QUEUED,
  [AgentEventType.EXECUTION_STARTED]: AgentEventType.EXECUTION_STARTED,
  [AgentEventType.EXECUTION_COMPLETED]: AgentEventType.EXECUTION_COMPLETED,
  [AgentEventType.EXECUTION_FAILED]: AgentEventType.EXECUTION_FAILED,
  [AgentEventType.EXECUTION_CANCELLED]: AgentEventType.EXECUTION_CANCELLED,
  [AgentEventType.EXECUTION_PAUSED]: AgentEventType.EXECUTION_PAUSED,
  [AgentEventType.EXECUTION_RESUMED]: AgentEventType.EXECUTION_RESUMED,
};

export interface AgentStatus {
  /** Whether the assistant has no model to work with. */
  readonly isDegraded: boolean;
}

/** The life of a question to a person, as the window follows it. */
export const HITLRendererChannel = {
  REQUEST: "ui:hitl:request",
  RESPONDED: "ui:hitl:responded",
  CANCELLED: "ui:hitl:cancelled",
  EXPIRED: "ui:hitl:expired",
} as const;
