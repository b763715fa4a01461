import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { tellAgentName } from "../../agents/tell-agent-name.ts";

/** Until its first answer, a conversation on Telegram is called after the chat's key, which tells nobody anything. */
export function nameConversation(thread: AgentThreadSummary): AgentThreadSummary {
  const { title, metadata, agentName } = thread;
  return {
    ...thread,
    title: title === `Terminal: ${metadata.sessionKey}` ? "On Telegram" : title,
    ...(agentName && { agentName: tellAgentName(agentName) }),
  };
}
