import { z } from "zod";
import {
  AGENT_CHANGES_ENTITY,
  type AgentChangePage,
  ListChangesRequestSchema,
} from "../../../../shared/agent/agent-change.ts";
import {
  BranchThreadRequestSchema,
  CreateThreadRequestSchema,
  FindSaidRequestSchema,
  FindUnreadableBlocksRequestSchema,
  ForkThreadRequestSchema,
  GetHistoryRequestSchema,
  GetProvidersRequestSchema,
  GetThreadRequestSchema,
  HITLRequestIdRequestSchema,
  HITLRespondRequestSchema,
  HITLWholeFactRequestSchema,
  ListThreadsRequestSchema,
  PageLimitRequestSchema,
  type SuccessResult,
  ThreadIdsRequestSchema,
  UpdateThreadRequestSchema,
} from "../../../../shared/agent/agent-requests.ts";
import {
  AgentChangesSchema,
  type AgentSettings,
  NewAgentSchema,
} from "../../../../shared/agent/agent-settings.ts";
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import {
  type ActiveChat,
  AgentThreadSummarySchema,
  type ForkPreview,
  type ForkThreadResult,
  type FoundConversation,
  type ThreadDeletionPreview,
  type ThreadHistoryPage,
  type ThreadListPage,
} from "../../../../shared/agent/agent-threads.ts";
import { AppStateSnapshotSchema } from "../../../../shared/agent/app-state-snapshot.ts";
import type { AttachedFile, ConversationFile } from "../../../../shared/agent/conversation-file.ts";
import type { PendingHITLRequests } from "../../../../shared/agent/hitl-request.ts";
import { MessageAttachmentSchema } from "../../../../shared/agent/message-attachment.ts";
import type {
  ConversationCopy,
  RememberedFact,
  ReplacedConversations,
} from "../../../../shared/agent/remembered.ts";
import type { Spending } from "../../../../shared/agent/spending.ts";
import { StreamChatRequestSchema, StreamChatResultSchema } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel, AgentRendererChannel } from "../../../../shared/channels/agent.ts";
import type { LocalServerConfigState } from "../../../../shared/models/local-server-state.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { LocalServerRefresh } from "./providers/provider-upkeep.ts";

const OfAgentSchema = z.object({ agentId: z.string().min(1) });
const GrantRequestSchema = z.object({ grantId: z.string().min(1) });

export const agentChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(AgentIpcChannel.STREAM_CHAT, {
      requestSchema: StreamChatRequestSchema,
      responseSchema: StreamChatResultSchema,
      description: "Have the assistant answer a message",
    })
    .withDirectResponseChannel(AgentIpcChannel.CANCEL_EXECUTION, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      responseSchema: z.custom<SuccessResult>(),
      description: "Stop an answer of the assistant",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_ACTIVE_CHATS, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<ActiveChat[]>(),
      description: "List the answers that are wanted or written",
    })
    .withDirectResponseChannel(AgentIpcChannel.NOTE_APP_STATE, {
      requestSchema: AppStateSnapshotSchema,
      responseSchema: z.void(),
      description: "Tell the assistant what the user has before them",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_THREADS, {
      requestSchema: ListThreadsRequestSchema,
      responseSchema: z.custom<ThreadListPage>(),
      description: "List the conversations of a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_SAID, {
      requestSchema: FindSaidRequestSchema,
      responseSchema: z.custom<{ conversations: readonly FoundConversation[] }>(),
      description: "Find what was said in the conversations of a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_THREAD, {
      requestSchema: GetThreadRequestSchema,
      responseSchema: AgentThreadSummarySchema.nullable(),
      description: "Describe a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.CREATE_THREAD, {
      requestSchema: CreateThreadRequestSchema,
      responseSchema: AgentThreadSummarySchema,
      description: "Begin a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.UPDATE_THREAD, {
      requestSchema: UpdateThreadRequestSchema,
      responseSchema: AgentThreadSummarySchema,
      description: "Rename, archive or otherwise change a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_THREADS, {
      requestSchema: ThreadIdsRequestSchema,
      responseSchema: z.void(),
      description: "Delete conversations with all that was said in them",
    })
    .withDirectResponseChannel(AgentIpcChannel.PREVIEW_THREAD_DELETION, {
      requestSchema: ThreadIdsRequestSchema,
      responseSchema: z.custom<ThreadDeletionPreview>(),
      description: "Tell what can go along with conversations, and what stays of them",
    })
    .withDirectResponseChannel(AgentIpcChannel.BRANCH_THREAD, {
      requestSchema: BranchThreadRequestSchema,
      responseSchema: AgentThreadSummarySchema,
      description: "Go on from before a message, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.FORK_THREAD, {
      requestSchema: ForkThreadRequestSchema,
      responseSchema: z.custom<ForkThreadResult>(),
      description: "Go on with the model of another provider, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.PREVIEW_FORK, {
      requestSchema: ForkThreadRequestSchema,
      responseSchema: z.custom<ForkPreview>(),
      description: "Tell what it takes to go on with the model of another provider",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_HISTORY, {
      requestSchema: GetHistoryRequestSchema,
      responseSchema: z.custom<ThreadHistoryPage>(),
      description: "Read what was said in a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_TOOL_RESULTS, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      responseSchema: z.custom<Readonly<Record<string, unknown>>>(),
      description: "Read what the tools of an answer gave back",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_WRITTEN_FILES, {
      requestSchema: z.object({ vaultId: z.string().min(1), projectId: z.string().min(1) }),
      responseSchema: z.custom<ConversationFile[]>(),
      description: "List the files that the agent of a project has written",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_ATTACHED_FILES, {
      requestSchema: z.object({ threadId: z.string().min(1) }),
      responseSchema: z.array(MessageAttachmentSchema),
      description: "List the files that were attached to a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_ATTACHED_FILE, {
      requestSchema: GrantRequestSchema,
      responseSchema: z.custom<ConversationFile | null>(),
      description: "Find a file that went with a question",
    })
    .withDirectResponseChannel(AgentIpcChannel.READ_ATTACHED_FILE, {
      requestSchema: GrantRequestSchema,
      responseSchema: z.custom<AttachedFile | null>(),
      description: "Read a file that went with a question",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_UNREADABLE_BLOCKS, {
      requestSchema: FindUnreadableBlocksRequestSchema,
      responseSchema: z.object({ blockIds: z.array(z.string()) }),
      description: "Find the attached entries that a conversation may not read",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_CHANGES, {
      requestSchema: ListChangesRequestSchema,
      responseSchema: z.custom<AgentChangePage>(),
      description: "List what agents and programs outside have changed in a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_FACTS, {
      requestSchema: z.object({ vaultId: z.string().min(1) }),
      responseSchema: z.custom<RememberedFact[]>(),
      description: "List what the assistant remembers of a vault beyond conversations",
    })
    .withDirectResponseChannel(AgentIpcChannel.FORGET_FACT, {
      requestSchema: z.object({ recordId: z.string().min(1) }),
      responseSchema: z.void(),
      description: "Have the assistant forget a fact",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_REPLACED_CONVERSATIONS, {
      requestSchema: OfAgentSchema,
      responseSchema: z.custom<ReplacedConversations>(),
      description: "List the conversations that go when a copy of those with an agent is put back",
    })
    .withDirectResponseChannel(AgentIpcChannel.RESTORE_CONVERSATIONS, {
      requestSchema: OfAgentSchema.extend({ snapshotId: z.string().min(1) }),
      responseSchema: z.void(),
      description: "Put back a copy of the conversations with an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_CONVERSATION_COPY, {
      requestSchema: z.object({ snapshotId: z.string().min(1) }),
      responseSchema: z.void(),
      description: "Delete a copy of conversations",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_COPIES_OF_DELETED_AGENTS, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<ConversationCopy[]>(),
      description: "List the copies of conversations with agents that are gone",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_SPENDING, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<Spending>(),
      description: "Sum up what models have cost",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_PROVIDERS, {
      requestSchema: GetProvidersRequestSchema.optional(),
      description: "List who serves language models",
    })
    .withDirectResponseChannel(AgentIpcChannel.REFRESH_LOCAL_SERVER, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<LocalServerRefresh>(),
      description: "Ask the local model server for its models anew",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<LocalServerConfigState>(),
      description: "Read whether the local model server is on and answers",
    })
    .withDirectResponseChannel(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({ enabled: z.boolean() }),
      responseSchema: z.custom<LocalServerConfigState>(),
      description: "Switch the local model server on or off",
    })
    .withDirectResponseChannel(AgentIpcChannel.SET_LOCAL_SERVER_ADDRESS, {
      requestSchema: z.object({ address: z.string() }),
      responseSchema: z.custom<LocalServerConfigState>(),
      description: "Say where the local model server answers",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_AGENTS, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.custom<AgentSettings[]>(),
      description: "List the agents",
    })
    .withDirectResponseChannel(AgentIpcChannel.CREATE_AGENT, {
      requestSchema: NewAgentSchema,
      responseSchema: z.custom<AgentSettings>(),
      description: "Create an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.UPDATE_AGENT, {
      requestSchema: z.object({ agentId: z.string().min(1), changes: AgentChangesSchema }),
      responseSchema: z.custom<AgentSettings>(),
      description: "Change an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_AGENT, {
      requestSchema: z.object({ agentId: z.string().min(1) }),
      responseSchema: z.void(),
      description: "Delete an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_GET_PENDING, {
      requestSchema: PageLimitRequestSchema,
      responseSchema: z.custom<PendingHITLRequests>(),
      description: "List what waits for the user's answer",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_GET_WHOLE_FACT, {
      requestSchema: HITLWholeFactRequestSchema,
      responseSchema: z.string().nullable(),
      description: "Read all of what a question shows only in part",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_RESPOND, {
      requestSchema: HITLRespondRequestSchema,
      responseSchema: z.custom<SuccessResult>(),
      description: "Answer what the assistant asked",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_CANCEL, {
      requestSchema: HITLRequestIdRequestSchema,
      description: "Withdraw a question without an answer",
    })
    .withDirectResponseChannel(AgentIpcChannel.TAKE_BACK_STANDING_APPROVAL, {
      requestSchema: z.object({ agentId: z.string().min(1), actionId: z.string().min(1) }),
      responseSchema: z.void(),
      description: "Have an agent ask again before it does something",
    })
    .withEventChannel(AgentStatusEventType.STATUS_CHANGED, {
      rendererChannel: AgentRendererChannel.STATUS_CHANGED,
      batching: false,
      description: "The assistant has other models, or none any more",
    })
    .withEventChannel(AgentStatusEventType.TEXTS_SENT, {
      rendererChannel: AgentRendererChannel.TEXTS_SENT,
      description: "A model on the internet has got something to read",
      schema: z.object({ provider: z.string() }),
    })
    .withEventChannel(AgentStatusEventType.CHANGES_LISTED, { makesStale: [AGENT_CHANGES_ENTITY] }),
);
