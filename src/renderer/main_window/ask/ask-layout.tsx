/*
 * Frames a screen of the Ask section with the list of conversations on the left, the given content
 * beside it and an optional side part on the right. On narrow windows only the list or the content
 * shows, and a button in the header switches between them. Which one it is lies in the route's
 * params, not in component state.
 */
import { MessagesSquare } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Screen } from "../primitives/screen.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { ConversationList, NewConversation } from "./conversations/conversation-list.tsx";

interface AskLayoutProps {
  readonly title: string;
  /**
   * They stand between the button that switches to the list and the one for a new conversation.
   */
  readonly actions?: ReactNode;
  /** On the right of the conversation. */
  readonly side?: ReactNode;
  readonly children: ReactNode;
}

/** The list of conversations, and one beside it. Where there is no room for both, they take turns. */
export function AskLayout({ title, actions, side, children }: AskLayoutProps) {
  // The second part of the path names the conversation: for /ask/abc the list is given abc, and
  // for /ask undefined.
  const { path, parts, params } = useRoute();
  // Only classes depend on this. Both halves stay mounted, so switching to the list and back loses
  // nothing that the conversation holds in its state.
  const isListWanted = params.show === "list";
  return (
    <Screen
      title={title}
      width="full"
      actions={
        <>
          <IconButton
            icon={MessagesSquare}
            label={isListWanted ? "Back to the conversation" : "All conversations"}
            aria-pressed={isListWanted}
            onClick={() => goTo(path, isListWanted ? {} : { show: "list" })}
            className="lg:hidden"
          />
          {actions}
          <NewConversation />
        </>
      }
    >
      <div className="flex h-full">
        <section
          aria-label="All conversations"
          className={cx(
            "flex h-full w-full shrink-0 flex-col border-r border-border-subtle lg:w-68",
            !isListWanted && "max-lg:hidden",
          )}
        >
          <ConversationList threadId={parts[1]} />
        </section>
        <div className={cx("flex h-full min-w-0 flex-1 flex-col", isListWanted && "max-lg:hidden")}>
          {children}
        </div>
        {side}
      </div>
    </Screen>
  );
}
