/*
 * Shows a question as a bubble with buttons to copy and change it, and swaps the bubble for a form
 * while it is changed. The form keeps its own draft and the state of sending. Button and Enter key
 * both end in the same send function, which asks anew from the kept message.
 */
import { Check, Copy, Pencil } from "lucide-react";
import { useState } from "react";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Problem } from "../../problems/problem.tsx";
import { askAnew, type KeptQuestion } from "../ask-anew.ts";
import { AttachedThings } from "./attached-things.tsx";
import type { AskedQuestion } from "./list-turns.ts";
import { useCopy } from "./use-copy.ts";

interface QuestionProps {
  readonly threadId: string;
  readonly question: AskedQuestion;
}

/** What the person wrote. */
export function Question({ threadId, question }: QuestionProps) {
  const { messageId, text, attachments = [] } = question;
  const [isEditing, setEditing] = useState(false);
  const [isCopied, copy] = useCopy();
  // A question that isn't kept yet has no message id, and there is nothing to ask anew from. The
  // pencil is left out for the same reason.
  if (isEditing && messageId) {
    return (
      <QuestionEditor
        threadId={threadId}
        messageId={messageId}
        text={text}
        attachments={attachments}
        onClose={() => setEditing(false)}
      />
    );
  }
  return (
    <div className="group/question mb-1 flex items-center justify-end gap-1">
      <div className="flex opacity-0 transition-opacity group-focus-within/question:opacity-100 group-hover/question:opacity-100">
        <IconButton icon={isCopied ? Check : Copy} label="Copy the question" onClick={() => copy(text)} />
        {messageId && (
          <IconButton icon={Pencil} label="Change the question" onClick={() => setEditing(true)} />
        )}
      </div>
      <div
        dir="auto"
        className="max-w-lg min-w-0 rounded-2xl rounded-br-md bg-surface-2 px-4 py-2.5 text-base wrap-anywhere whitespace-pre-wrap select-text"
      >
        {text}
        {attachments.length > 0 && <AttachedThings attachments={attachments} />}
      </div>
    </div>
  );
}

interface QuestionEditorProps extends KeptQuestion {
  readonly onClose: () => void;
}

/**
 * Everything but onClose is gathered into the kept question, which is handed on whole when it is
 * asked anew, attachments included.
 */
function QuestionEditor({ onClose, ...question }: QuestionEditorProps) {
  // The draft starts from the old text and lives in this form, so closing it throws the changes
  // away.
  const [changed, setChanged] = useState(question.text);
  // Undefined before the first try, an empty object while it is sent, and an object with an error
  // once that failed.
  const [sending, setSending] = useState<{ readonly error?: unknown }>();
  // Looks for the key and not its value, so that even a thrown undefined counts as a failure and
  // frees the form.
  const isBusy = sending !== undefined && !("error" in sending);
  const send = async () => {
    // The Enter key doesn't go through the button, so its being disabled is not enough: blank
    // texts and a second sending are stopped here too.
    if (!changed.trim() || isBusy) return;
    // Also takes away the error of the try before.
    setSending({});
    try {
      await askAnew(question, changed.trim());
    } catch (error) {
      setSending({ error });
    }
  };
  return (
    <form
      className="flex flex-col gap-2 rounded-2xl bg-surface-2 p-2"
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load the page again.
        event.preventDefault();
        void send();
      }}
    >
      <textarea
        // biome-ignore lint/a11y/noAutofocus: whoever wants to change a text goes on with it
        autoFocus
        dir="auto"
        aria-label="Your question"
        value={changed}
        onFocus={({ target }) => target.setSelectionRange(target.value.length, target.value.length)}
        onChange={(event) => setChanged(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape") onClose();
          // Shift with Enter makes a new line. While an input method is composing, Enter confirms
          // a word and must not send the half-written question.
          if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
          // Keeps the line break out of the draft that is being sent.
          event.preventDefault();
          void send();
        }}
        className="field-sizing-content max-h-96 w-full resize-none bg-transparent px-2 py-1 text-base outline-none"
      />
      {sending && "error" in sending && <Problem what="It could not be asked again." error={sending.error} />}
      <div className="flex flex-wrap items-center justify-end gap-2">
        <p className="min-w-0 flex-[1_1_12rem] px-2 text-xs text-text-tertiary">
          The conversation goes on from here. What followed stays in the archive.
        </p>
        <Button size="small" onClick={onClose}>
          Cancel
        </Button>
        <Button size="small" kind="primary" type="submit" busy={isBusy} disabled={!changed.trim()}>
          Ask
        </Button>
      </div>
    </form>
  );
}
