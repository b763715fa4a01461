/*
 * Asks for consent before a change of a project's scope lets existing conversations read more. The
 * caller has worked out the widenings and the conversations they touch; here they are only put
 * into words, and the answer goes back through `onAgree` or `onBack`. A lone conversation with a
 * title is named in the heading, several are listed below it.
 */
import { MessagesSquare } from "lucide-react";
import { countOf } from "../../formats/numbers.ts";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { useReadableDatastores } from "../../queries/datastores.ts";
import type { OpenedConversation } from "./change-scope.ts";
import { describeScope } from "./describe-scope.ts";
import type { ScopeDraft } from "./scope-draft.ts";

const MOST_SHOWN = 6;

interface WideningDialogProps {
  readonly conversations: readonly OpenedConversation[];
  readonly widenings: ScopeDraft;
  /**
   * Must leave everything unchanged when it rejects, because the failure text says so.
   */
  readonly onAgree: () => Promise<unknown>;
  readonly onBack: () => void;
}

/** Names the conversations that would see more, and asks. */
export function WideningDialog({ conversations, widenings, onAgree, onBack }: WideningDialogProps) {
  const { data: sources = [] } = useReadableDatastores();
  // Conversations without a title are dropped before the cut, so they take up none of the six
  // places.
  const named = conversations.filter(({ title }) => title).slice(0, MOST_SHOWN);
  // Counts those without a title as well as those beyond the sixth: of ten conversations, two of
  // them untitled, six are named and four are others.
  const others = conversations.length - named.length;
  const [first] = conversations;
  // A lone conversation without a title leaves this undefined. The heading then falls back to the
  // count, and no list appears, as `named` is empty.
  const single = conversations.length === 1 && first?.title ? `“${first.title}”` : undefined;
  return (
    <FormDialog
      title={`Let ${single ?? countOf(conversations.length, "conversation")} see more?`}
      description={
        <>
          The assistant could then also read{" "}
          <strong className="font-medium text-text-primary">{describeScope(widenings, sources)}</strong> in{" "}
          {conversations.length === 1 ? "this conversation" : "these conversations"}.
        </>
      }
      submitLabel={`Let ${conversations.length === 1 ? "it" : "them"} see more`}
      cancelLabel="Back"
      failure="It stays as it was."
      onSubmit={onAgree}
      onClose={onBack}
    >
      {!single && named.length > 0 && (
        <ul aria-label="Conversations" className="flex flex-col gap-2">
          {named.map(({ id, title }) => (
            <li key={id} className="flex items-center gap-2.5">
              <MessagesSquare aria-hidden className="size-4 shrink-0 text-text-tertiary" />
              <span className="min-w-0 truncate">{title}</span>
            </li>
          ))}
          {others > 0 && <li className="text-text-tertiary">and {countOf(others, "other")}</li>}
        </ul>
      )}
    </FormDialog>
  );
}
