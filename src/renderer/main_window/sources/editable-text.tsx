/*
 * Shows a text as a button that turns into a field when clicked, and saves what is typed. Whether
 * the field is open depends only on a draft existing under draftKey: a click creates it, close()
 * removes it. A save goes through a mutation, and its success closes the field only if the draft
 * is still what was saved. A failure is shown under the open field, or by a toast when the field
 * is gone.
 */
import { useMutation } from "@tanstack/react-query";
import { type KeyboardEvent, useRef } from "react";
import { Store, useStore } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { WaitingNote } from "../notifications/waiting-note.tsx";
import { cx } from "../primitives/cx.ts";
import { Spinner } from "../primitives/spinner.tsx";
import { explainBriefly, explainProblem } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";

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

/**
 * Shared by all such texts and held outside the component, so a draft outlives it. Two texts with
 * the same draftKey would share one draft.
 */
const drafts = new Store<ReadonlyMap<string, string>>(new Map());

const BOX =
  "-mx-1.5 max-w-[calc(100%+0.75rem)] rounded-md px-1.5 py-0.5 text-left focus-visible:-outline-offset-2";

/** Text that becomes a field when it is clicked. Leaving the field or Enter saves it, Escape doesn't. */
export function EditableText({ label, value, draftKey, onSave, ...text }: EditableTextProps) {
  const { placeholder, isRequired, isMultiline } = text;
  const draft = useStore(drafts).get(draftKey);
  const button = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLSpanElement>(null);
  const change = (next: string) => drafts.set((all) => new Map(all).set(draftKey, next));
  const close = () => {
    // Asked before the draft is removed, because the field and its focus vanish with it. The
    // button exists only after the next render, hence the wait for a frame.
    const hadFocus = field.current?.contains(document.activeElement);
    drafts.set((all) => new Map([...all].filter(([key]) => key !== draftKey)));
    if (hadFocus) requestAnimationFrame(() => button.current?.focus());
  };
  const saving = useMutation({
    mutationKey: [draftKey],
    // What is corrected meanwhile is saved afterwards, so that the last text counts.
    scope: { id: draftKey },
    mutationFn: onSave,
    // Saved text is trimmed, so the draft is trimmed for the comparison. If the user has typed on
    // meanwhile, the field stays open with the newer text.
    onSuccess: (_, saved) => {
      if (drafts.value.get(draftKey)?.trim() === saved) close();
    },
    onError: (error) => {
      // An open field shows the error itself. Without one, because the screen was left, only a
      // toast can tell it.
      if (field.current) return;
      const what = [label.toLowerCase(), !isMultiline && `“${value}”`].filter(Boolean).join(" ");
      notify("error", `The ${what} was not changed. ${explainBriefly(error)}`);
    },
  });

  const save = () => {
    const typed = draft?.trim() ?? "";
    // Enter saves, and leaving the field afterwards calls this again. The same text is not sent
    // twice while it is under way.
    if (saving.isPending && saving.variables === typed) return;
    // Text equal to the old value is skipped only while no save is under way. With "A" stored and
    // "B" being saved, going back to "A" must be sent too, or "B" would stand.
    const isUnchanged = typed === value.trim() && queryClient.isMutating({ mutationKey: [draftKey] }) === 0;
    // An emptied required text is dropped, and the old value stays.
    if (isUnchanged || (isRequired && !typed)) close();
    else saving.mutate(typed);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape") {
      // Forgets an earlier error, which would otherwise show again when the field is next opened.
      saving.reset();
      close();
    } else if (event.key === "Enter" && !event.shiftKey) save();
    else return;
    // Reached only by Escape and a plain Enter, which would put a line break into a multiline
    // field. Shift and Enter still does that.
    event.preventDefault();
  };

  // Compared with undefined, since an emptied field has an empty draft and must stay open.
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
    <span ref={field} className="block">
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
