import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";

/** Until its first answer, a conversation on Telegram is called after the chat's key, which tells nobody anything. */
export function nameConversation(thread: AgentThreadSummary): AgentThreadSummary {
  const { title, metadata } = thread;
  return title === `Terminal: ${metadata.sessionKey}` ? { ...thread, title: "On Telegram" } : thread;
}
