import { z } from "zod";
import {
  BranchThreadRequestSchema,
  CreateThreadRequestSchema,
  ForkThreadRequestSchema,
  GetHistoryRequestSchema,
  GetProvidersRequestSchema,
  GetThreadRequestSchema,
  HITLRequestIdRequestSchema,
  HITLRespondRequestSchema,
  ListThreadsRequestSchema,
  PageLimitRequestSchema,
  SuccessResultSchema,
  ThreadIdsRequestSchema,
  UpdateThreadRequestSchema,
} from "../../../../shared/agent/agent-requests.ts";
import {
  AgentChangesSchema,
  AgentSettingsSchema,
  NewAgentSchema,
} from "../../../../shared/agent/agent-settings.ts";
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import {
  ActiveChatSchema,
  AgentThreadSummarySchema,
  ForkThreadResultSchema,
  ThreadHistoryPageSchema,
  ThreadListPageSchema,
} from "../../../../shared/agent/agent-threads.ts";
import { AppStateSnapshotSchema } from "../../../../shared/agent/app-state-snapshot.ts";
import { StreamChatRequestSchema, StreamChatResultSchema } from "../../../../shared/agent/stream-chat.ts";
import { AgentIpcChannel, AgentRendererChannel } from "../../../../shared/channels/agent.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const ReachabilitySchema = z.object({
  configured: z.boolean(),
  reachable: z.boolean(),
  modelIds: z.array(z.string()),
  baseUrl: z.string().optional(),
  providerId: z.string().optional(),
  error: z.string().optional(),
});
const LocalServerConfigSchema = z.object({
  enabled: z.boolean(),
  reachability: ReachabilitySchema.nullable(),
});

export const agentChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(AgentIpcChannel.STREAM_CHAT, {
      requestSchema: StreamChatRequestSchema,
      responseSchema: StreamChatResultSchema,
      description: "Have the assistant answer a message",
    })
    .withDirectResponseChannel(AgentIpcChannel.CANCEL_EXECUTION, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      responseSchema: SuccessResultSchema,
      description: "Stop an answer of the assistant",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_ACTIVE_CHATS, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.array(ActiveChatSchema),
      description: "List the answers that are wanted or written",
    })
    .withDirectResponseChannel(AgentIpcChannel.NOTE_APP_STATE, {
      requestSchema: AppStateSnapshotSchema,
      description: "Tell the assistant what the user has before them",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_THREADS, {
      requestSchema: ListThreadsRequestSchema,
      responseSchema: ThreadListPageSchema,
      description: "List the conversations of a vault",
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
      description: "Delete conversations with all that was said in them",
    })
    .withDirectResponseChannel(AgentIpcChannel.BRANCH_THREAD, {
      requestSchema: BranchThreadRequestSchema,
      responseSchema: AgentThreadSummarySchema,
      description: "Go on from before a message, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.FORK_THREAD, {
      requestSchema: ForkThreadRequestSchema,
      responseSchema: ForkThreadResultSchema,
      description: "Go on with the model of another provider, in a new conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_HISTORY, {
      requestSchema: GetHistoryRequestSchema,
      responseSchema: ThreadHistoryPageSchema,
      description: "Read what was said in a conversation",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_TOOL_RESULTS, {
      requestSchema: z.object({ executionId: z.string().min(1) }),
      responseSchema: z.record(z.string(), z.unknown()),
      description: "Read what the tools of an answer gave back",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_PROVIDERS, {
      requestSchema: GetProvidersRequestSchema.optional(),
      description: "List who serves language models",
    })
    .withDirectResponseChannel(AgentIpcChannel.REFRESH_LOCAL_SERVER, {
      requestSchema: z.object({}).optional(),
      responseSchema: ReachabilitySchema.extend({ success: z.boolean() }),
      description: "Ask the local model server for its models anew",
    })
    .withDirectResponseChannel(AgentIpcChannel.GET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({}).optional(),
      responseSchema: LocalServerConfigSchema,
      description: "Read whether the local model server is on and answers",
    })
    .withDirectResponseChannel(AgentIpcChannel.SET_LOCAL_SERVER_CONFIG, {
      requestSchema: z.object({ enabled: z.boolean() }),
      responseSchema: LocalServerConfigSchema,
      description: "Switch the local model server on or off",
    })
    .withDirectResponseChannel(AgentIpcChannel.LIST_AGENTS, {
      requestSchema: z.object({}).optional(),
      responseSchema: z.array(AgentSettingsSchema),
      description: "List the agents",
    })
    .withDirectResponseChannel(AgentIpcChannel.CREATE_AGENT, {
      requestSchema: NewAgentSchema,
      responseSchema: AgentSettingsSchema,
      description: "Create an agent",
    })
    .withDirectResponseChannel(AgentIpcChannel.UPDATE_AGENT, {
      requestSchema: z.object({ agentId: z.string().min(1), changes: AgentChangesSchema }),
      responseSchema: AgentSettingsSchema,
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
    .withDirectResponseChannel(AgentIpcChannel.HITL_RESPOND, {
      requestSchema: HITLRespondRequestSchema,
      responseSchema: SuccessResultSchema,
      description: "Answer what the assistant asked",
    })
    .withDirectResponseChannel(AgentIpcChannel.HITL_CANCEL, {
      requestSchema: HITLRequestIdRequestSchema,
      responseSchema: SuccessResultSchema,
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
    }),
);
