import { z } from "zod";
import { AGENT_CHANGES_ENTITY, ListChangesRequestSchema } from "../../../../shared/agent/agent-change.ts";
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
  ThreadIdsRequestSchema,
  UpdateThreadRequestSchema,
} from "../../../../shared/agent/agent-requests.ts";
import { AgentChangesSchema, NewAgentSchema } from "../../../../shared/agent/agent-settings.ts";
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import { AppStateSnapshotSchema } from "../../../../shared/agent/app-state-snapshot.ts";
import { PendingUploadSchema } from "../../../../shared/agent/attachment-ref.ts";
import { StreamChatRequestSchema } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel, AgentRendererChannel } from "../../../../shared/channels/agent.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const OfAgentSchema = z.object({ agentId: z.string().min(1) });
const GrantRequestSchema = z.object({ grantId: z.string().min(1) });

export const agentChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(AgentIpcChannel.STREAM_CHAT, {
      requestSchema: StreamChatRequestSchema,
      description: "Have the assistant answer a message",
    })
    .withDirectResponseChannel(AgentIpcChannel.CANCEL_EXECUTION, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      description: "Stop an answer of the assistant",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_ACTIVE_CHATS, {
      requestSchema: z.object({}).optional(),
      description: "List the answers that are wanted or written",
    })
    .withDirectResponseChannel(AgentIpcChannel.NOTE_APP_STATE, {
      requestSchema: AppStateSnapshotSchema,
      description: "Tell the assistant what the user has before them",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_THREADS, {
      requestSchema: ListThreadsRequestSchema,
      description: "List the conversations of a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_SAID, {
      requestSchema: FindSaidRequestSchema,
      description: "Find what was said in the conversations of a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_THREAD, {
      requestSchema: GetThreadRequestSchema,
      description: "Describe a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.CREATE_THREAD, {
      requestSchema: CreateThreadRequestSchema,
      description: "Begin a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.UPDATE_THREAD, {
      requestSchema: UpdateThreadRequestSchema,
      description: "Rename, archive or otherwise change a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_THREADS, {
      requestSchema: ThreadIdsRequestSchema,
      description: "Delete conversations with all that was said in them",
    })
    .withDirectResponseChannel(AgentIpcChannel.COUNT_FORMER_VERSIONS, {
      requestSchema: ThreadIdsRequestSchema,
      responseSchema: z.object({ count: z.int() }),
      description: "Tell how many former versions go with conversations",
    })
    .withDirectResponseChannel(AgentIpcChannel.BRANCH_THREAD, {
      requestSchema: BranchThreadRequestSchema,
      description: "Go on from before a message, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.FORK_THREAD, {
      requestSchema: ForkThreadRequestSchema,
      description: "Go on with the model of another provider, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.PREVIEW_FORK, {
      requestSchema: ForkThreadRequestSchema,
      description: "Tell what it takes to go on with the model of another provider",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_HISTORY, {
      requestSchema: GetHistoryRequestSchema,
      description: "Read what was said in a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_TOOL_RESULTS, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      description: "Read what the tools of an answer gave back",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_WRITTEN_FILES, {
      requestSchema: z.object({ vaultId: z.string().min(1), projectId: z.string().min(1) }),
      description: "List the files that the agent of a project has written",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_ATTACHED_FILES, {
      requestSchema: z.object({ threadId: z.string().min(1) }),
      description: "List the files that were attached to a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_ATTACHED_FILE, {
      requestSchema: GrantRequestSchema,
      description: "Find a file that went with a question",
    })
    .withDirectResponseChannel(AgentIpcChannel.READ_ATTACHED_FILE, {
      requestSchema: GrantRequestSchema,
      description: "Read a file that went with a question",
    })
    .withDirectResponseChannel(AgentIpcChannel.COUNT_TEXT_OF_FILE, {
      requestSchema: PendingUploadSchema,
      responseSchema: z.object({ count: z.int() }),
      description: "Count the characters that a model would read of a file",
    })
    .withDirectResponseChannel(AgentIpcChannel.FIND_UNREADABLE_BLOCKS, {
      requestSchema: FindUnreadableBlocksRequestSchema,
      responseSchema: z.object({ blockIds: z.array(z.string()) }),
      description: "Find the attached entries that a conversation may not read",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_CHANGES, {
      requestSchema: ListChangesRequestSchema,
      description: "List what agents and programs outside have changed in a vault",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_FACTS, {
      requestSchema: z.object({ vaultId: z.string().min(1) }),
      description: "List what the assistant remembers of a vault beyond conversations",
    })
    .withDirectResponseChannel(AgentIpcChannel.FORGET_FACT, {
      requestSchema: z.object({ recordId: z.string().min(1) }),
      description: "Have the assistant forget a fact",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_REPLACED_CONVERSATIONS, {
      requestSchema: OfAgentSchema,
      description: "List the conversations that go when a copy of those with an agent is put back",
    })
    .withDirectResponseChannel(AgentIpcChannel.RESTORE_CONVERSATIONS, {
      requestSchema: OfAgentSchema.extend({ snapshotId: z.string().min(1) }),
      description: "Put back a copy of the conversations with an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_CONVERSATION_COPY, {
      requestSchema: z.object({ snapshotId: z.string().min(1) }),
      description: "Delete a copy of conversations",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_SPENDING, {
      requestSchema: z.object({}).optional(),
      description: "Sum up what models have cost",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_PROVIDERS, {
      requestSchema: GetProvidersRequestSchema.optional(),
      description: "List who serves language models",
    })
    .withDirectResponseChannel(AgentIpcChannel.REFRESH_LOCAL_SERVER, {
      requestSchema: z.object({}).optional(),
      description: "Ask the local model server for its models anew",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({}).optional(),
      description: "Read whether the local model server is on and answers",
    })
    .withDirectResponseChannel(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({ enabled: z.boolean() }),
      description: "Switch the local model server on or off",
    })
    .withDirectResponseChannel(AgentIpcChannel.SET_LOCAL_SERVER_ADDRESS, {
      requestSchema: z.object({ address: z.string() }),
      description: "Say where the local model server answers",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_AGENTS, {
      requestSchema: z.object({}).optional(),
      description: "List the agents",
    })
    .withDirectResponseChannel(AgentIpcChannel.CREATE_AGENT, {
      requestSchema: NewAgentSchema,
      description: "Create an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.UPDATE_AGENT, {
      requestSchema: z.object({ agentId: z.string().min(1), changes: AgentChangesSchema }),
      description: "Change an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.DELETE_AGENT, {
      requestSchema: z.object({ agentId: z.string().min(1) }),
      description: "Delete an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_GET_PENDING, {
      requestSchema: PageLimitRequestSchema,
      description: "List what waits for the user's answer",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_GET_WHOLE_FACT, {
      requestSchema: HITLWholeFactRequestSchema,
      description: "Read all of what a question shows only in part",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_RESPOND, {
      requestSchema: HITLRespondRequestSchema,
      description: "Answer what the assistant asked",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_CANCEL, {
      requestSchema: HITLRequestIdRequestSchema,
      description: "Withdraw a question without an answer",
    })
    .withDirectResponseChannel(AgentIpcChannel.TAKE_BACK_STANDING_APPROVAL, {
      requestSchema: z.object({ agentId: z.string().min(1), actionId: z.string().min(1) }),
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
