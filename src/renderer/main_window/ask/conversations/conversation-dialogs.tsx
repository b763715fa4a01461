import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { RenameDialog } from "../../primitives/rename-dialog.tsx";
import { changeConversation, deleteConversations } from "./change-conversation.ts";
import { conversationQuestion } from "./conversation-question.ts";

const close = () => conversationQuestion.set(null);

/** The dialog for what is asked about conversations. */
export default function ConversationDialogs() {
  const question = useStore(conversationQuestion);
  if (!question) return null;
  if (question.kind === "delete-several") {
    const { threads } = question;
    const what = countOf(threads.length, "conversation");
    return (
      <ConfirmDialog
        title={`Delete ${what}?`}
        consequence="All that was said and attached in them goes. This can’t be undone. Your sources stay as they are."
        confirmLabel={`Delete ${what}`}
        failure="The conversations could not be deleted."
        onConfirm={() => deleteConversations(threads.map(({ id }) => id))}
        onClose={close}
      />
    );
  }
  const { kind, thread } = question;
  if (kind === "rename") {
    return (
      <RenameDialog
        name={thread.title}
        failure="The conversation could not be renamed."
        onRename={(title) => changeConversation({ threadId: thread.id, title })}
        onClose={close}
      />
    );
  }
  return (
    <ConfirmDialog
      title={`Delete “${thread.title}”?`}
      consequence="All that was said and attached in it goes. This can’t be undone. Your sources stay as they are."
      confirmLabel="Delete conversation"
      failure="The conversation could not be deleted."
      onConfirm={() => deleteConversations([thread.id])}
      onClose={close}
    />
  );
}
