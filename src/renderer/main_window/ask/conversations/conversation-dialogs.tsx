/*
 * Shows the dialog that belongs to the question in `conversationQuestion`, or nothing while there
 * is none. Renaming and deleting go through the functions of change-conversation.ts, and closing
 * sets the question back to null. Deleting one or several shares a dialog, which first asks what
 * else could go along and what is kept elsewhere.
 */
import { useState } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { RenameDialog } from "../../primitives/rename-dialog.tsx";
import { changeConversation, deleteConversations } from "./change-conversation.ts";
import { conversationQuestion } from "./conversation-question.ts";
import { KeptCopyNote } from "./kept-copy-note.tsx";
import { useDeletionPreview } from "./use-conversations.ts";

const close = () => conversationQuestion.set(null);

/** The dialog for what is asked about conversations. */
export default function ConversationDialogs() {
  const question = useStore(conversationQuestion);
  if (!question) return null;
  // Ruled out first, because only this kind carries `threads`; what remains has a single `thread`.
  if (question.kind === "delete-several") return <DeletionDialog threads={question.threads} />;
  const { kind, thread } = question;
  if (kind === "delete") return <DeletionDialog threads={[thread]} />;
  return (
    <RenameDialog
      name={thread.title}
      failure="The conversation could not be renamed."
      onRename={(title) => changeConversation({ threadId: thread.id, title })}
      onClose={close}
    />
  );
}

function DeletionDialog({ threads }: { threads: readonly AgentThreadSummary[] }) {
  const threadIds = threads.map(({ id }) => id);
  const { data, isPending } = useDeletionPreview(threadIds);
  // Both lists are empty until the preview is there, and also if it fails. The dialog can be
  // confirmed as soon as the preview is no longer pending, so after a failure it deletes just the
  // given conversations and offers no earlier versions.
  const { formerIds = [], copiedIds = [] } = data ?? {};
  // Earlier versions stay unless the box is ticked. Ticking it also changes `goingIds`, and with
  // them whether the note about a kept copy appears.
  const [isWithFormer, setWithFormer] = useState(false);
  // The conversation itself goes last: as long as it is there, its deletion can be repeated.
  const goingIds = isWithFormer ? [...formerIds, ...threadIds] : threadIds;
  // Set only if there is exactly one, whose title can then be named. For three, the wording falls
  // back to their count and to "them".
  const only = threads.length === 1 ? threads[0] : undefined;
  const what = only ? "conversation" : countOf(threads.length, "conversation");
  const it = only ? "it" : "them";
  return (
    <ConfirmDialog
      title={only ? `Delete “${only.title}”?` : `Delete ${what}?`}
      consequence={
        <>
          <p>
            All that was said and attached in {it} goes. This can’t be undone. Your sources stay as they are.
          </p>
          {goingIds.some((id) => copiedIds.includes(id)) && <KeptCopyNote it={it} onLeave={close} />}
        </>
      }
      confirmLabel={`Delete ${what}`}
      failure={`The ${only ? "conversation" : "conversations"} could not be deleted.`}
      isReady={!isPending}
      onConfirm={() => deleteConversations(goingIds)}
      onClose={close}
    >
      {formerIds.length > 0 && (
        <CheckboxField
          label={`Also delete ${countOf(formerIds.length, "earlier version")} in the archive`}
          checked={isWithFormer}
          onChange={setWithFormer}
        />
      )}
    </ConfirmDialog>
  );
}
