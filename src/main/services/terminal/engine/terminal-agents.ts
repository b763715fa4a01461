import type { AgentService } from "../../agent/agent-service.ts";
import type { AssistantHost } from "../../agent/assistant/assistant-host.ts";

/** What the chat bot asks of the assistant. */
export type TerminalAgents = Required<
  Pick<
    AgentService,
    | "wakeProviders"
    | "isDegraded"
    | "getOrCreateConnectionAgent"
    | "streamChat"
    | "cancelExecution"
    | "getSources"
    | "listOwedReplies"
    | "findAnswer"
    | "noteReply"
    | "findThreadBySessionKey"
    | "createThread"
    | "archiveThread"
    | "respondToConnectionHITL"
    | "getHITLManager"
  >
> & { readonly engine: Pick<AssistantHost, "listActiveChats"> };
