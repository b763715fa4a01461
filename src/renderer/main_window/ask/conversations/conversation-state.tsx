/*
 * Draws a small mark for what goes on in a conversation, with the same words as its label and its
 * tooltip. The caller has already chosen the one state that matters most.
 */
import { Clock3, MessageCircleQuestion } from "lucide-react";
import { Spinner } from "../../primitives/spinner.tsx";
import type { ThreadState } from "../live/use-live-answers.ts";

export type StateOfConversation = ThreadState | "asking" | "unread";

/**
 * As a full record, it makes the type check fail if a state is added without its words.
 */
const LABELS: Readonly<Record<StateOfConversation, string>> = {
  asking: "Waits for your answer",
  writing: "Is being answered",
  waiting: "Waits for its turn",
  unread: "Has a new answer",
};

/** What goes on in a conversation. */
export function ConversationState({ state }: { readonly state: StateOfConversation | undefined }) {
  // Most quiet conversations have no state, and then no element is left behind either.
  if (!state) return null;
  return (
    <span
      role="img"
      aria-label={LABELS[state]}
      title={LABELS[state]}
      className="flex size-4 shrink-0 items-center justify-center"
    >
      {state === "asking" && <MessageCircleQuestion aria-hidden className="size-4 text-accent-warning" />}
      {state === "writing" && <Spinner className="size-3.5! text-text-tertiary" />}
      {state === "waiting" && <Clock3 aria-hidden className="size-3.5 text-text-tertiary" />}
      {state === "unread" && <span className="size-2 rounded-full bg-accent-primary" />}
    </span>
  );
}
