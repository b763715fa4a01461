import { useMutation } from "@tanstack/react-query";
import { type KeyboardEvent, useRef, useState } from "react";
import { WaitingNote } from "../notifications/waiting-note.tsx";
import { cx } from "../primitives/cx.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { explainProblem } from "../problems/explain-problem.ts";

interface EditableTextProps {
  /** "Name". */
  readonly label: string;
  readonly value: string;
  /** Under which typed text is kept until it is saved, also when the screen is left. */
  readonly draftKey: string;
  readonly placeholder?: string;
  readonly isRequired?: boolean;
  readonly isMultiline?: boolean;
  readonly onSave: (text: string) => Promise<unknown>;
}

const drafts = new Map<string, string>();

const BOX =
  "-mx-1.5 max-w-[calc(100%+0.75rem)] rounded-md px-1.5 py-0.5 text-left focus-visible:-outline-offset-2";

/** Text that becomes a field when it is clicked. Leaving the field or Enter saves it, Escape doesn't. */
export function EditableText({ label, value, draftKey, onSave, ...text }: EditableTextProps) {
  const { placeholder, isRequired, isMultiline } = text;
  const [draft, setDraft] = useState(drafts.get(draftKey));
  const button = useRef<HTMLButtonElement>(null);
  const change = (next: string | undefined) => {
    if (next === undefined) drafts.delete(draftKey);
    else drafts.set(draftKey, next);
    setDraft(next);
  };
  const close = () => {
    const hadFocus = document.activeElement?.matches("input, textarea");
    change(undefined);
    if (hadFocus) requestAnimationFrame(() => button.current?.focus());
  };
  const saving = useMutation({ mutationFn: onSave, onSuccess: close });

  const save = () => {
    const typed = draft?.trim() ?? "";
    if (saving.isPending) return;
    if (typed === value.trim() || (isRequired && !typed)) close();
    else saving.mutate(typed);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape") {
      saving.reset();
      close();
    } else if (event.key === "Enter" && !event.shiftKey) save();
    else return;
    event.preventDefault();
  };

  if (draft === undefined) {
    return (
      <button
        ref={button}
        type="button"
        title={`Edit the ${label.toLowerCase()}`}
        onClick={() => change(value)}
        className={cx(
          BOX,
          "hover:bg-surface-2",
          isMultiline ? "whitespace-pre-wrap" : "truncate",
          !value && "text-text-tertiary",
        )}
      >
        {value || placeholder}
      </button>
    );
  }
  const Field = isMultiline ? "textarea" : "input";
  return (
    <span className="block">
      <span className="flex items-center gap-2">
        <Field
          autoFocus
          aria-label={label}
          aria-invalid={saving.isError || undefined}
          value={draft}
          placeholder={placeholder}
          onChange={(event) => change(event.target.value)}
          onBlur={save}
          onKeyDown={onKeyDown}
          className={cx(
            BOX,
            "field-sizing-content max-w-full min-w-48 resize-none bg-surface-2 outline-2 -outline-offset-2 outline-focus",
          )}
        />
        {saving.isPending && <Spinner className="text-text-tertiary" />}
      </span>
      {saving.isPending && <WaitingNote className="mt-1 text-sm font-normal tracking-normal" />}
      {saving.isError && (
        <span role="alert" className="mt-1 block text-sm font-normal tracking-normal text-error-foreground">
          {explainProblem(saving.error).reason}
        </span>
      )}
    </span>
  );
}
