import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { Store } from "../../bridge/store.ts";

export interface ConversationQuestion {
  readonly kind: "rename" | "delete";
  readonly thread: AgentThreadSummary;
}

/** What a dialog asks about a conversation. */
export const conversationQuestion = new Store<ConversationQuestion | null>(null);

export const askAboutConversation = (question: ConversationQuestion): void =>
  conversationQuestion.set(question);
