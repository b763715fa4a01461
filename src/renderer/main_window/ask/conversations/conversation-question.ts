/*
 * Holds the one question that is open about conversations. Menus set it, `ConversationDialogs`
 * shows the dialog for it, and null closes that. A new question replaces the one before.
 */
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { Store } from "../../bridge/store.ts";

export type ConversationQuestion =
  | { readonly kind: "rename" | "delete"; readonly thread: AgentThreadSummary }
  | { readonly kind: "delete-several"; readonly threads: readonly AgentThreadSummary[] };

/** What a dialog asks about a conversation, or several. */
export const conversationQuestion = new Store<ConversationQuestion | null>(null);

export const askAboutConversation = (question: ConversationQuestion): void =>
  conversationQuestion.set(question);
