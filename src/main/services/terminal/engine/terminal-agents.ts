import type { AgentService } from "../../agent/agent-service.ts";

/** What the chat bot asks of the assistant. */
export type TerminalAgents = Required<
  Pick<
    AgentService,
    | "wakeProviders"
    | "isDegraded"
    | "getOrCreateConnectionAgent"
    | "getConnectionAgentConfig"
    | "streamChat"
    | "cancelExecution"
    | "getSources"
    | "listOwedReplies"
    | "findAnswer"
    | "noteReply"
    | "findThreadBySessionKey"
    | "createThread"
    | "archiveThread"
    | "findThreadModel"
    | "findChosenModel"
    | "keepThreadModel"
    | "respondToConnectionHITL"
    | "getHITLManager"
  >
>;
