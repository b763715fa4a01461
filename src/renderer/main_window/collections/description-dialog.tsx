/*
 * Asks for a name and a description in a form, both for a new collection and for an existing one.
 * The fields keep their own state and pass it to onSave once it is tidied up; the title, the
 * button and the failure text come from the caller.
 */
import { useState } from "react";
import type { Collection } from "../../../../shared/collections/collection-record.ts";
import { TextArea, TextField } from "../primitives/field.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";

type Description = Pick<Collection, "name" | "intent">;

interface DescriptionDialogProps {
  readonly title: string;
  /** As they are; none for a new collection. */
  readonly details?: Description;
  readonly submitLabel: string;
  readonly failure: string;
  readonly onSave: (details: Description) => Promise<unknown>;
  readonly onClose: () => void;
}

/** What a collection is called, and what it is for. */
export function DescriptionDialog({ details, onSave, onClose, ...dialog }: DescriptionDialogProps) {
  // Details are taken only when the dialog is mounted. If they change while it is open, what
  // stands in the fields is kept.
  const [name, setName] = useState(details?.name ?? "");
  const [intent, setIntent] = useState(details?.intent ?? "");
  const save = async () => {
    // Spaces at the ends are dropped, and a description of nothing but spaces becomes null. The
    // dialog closes only after saving succeeded; a failure skips the close, so the typed text
    // stays.
    await onSave({ name: name.trim(), intent: intent.trim() || null });
    onClose();
  };
  return (
    <FormDialog
      {...dialog}
      values={[name, intent]}
      isReady={name.trim() !== ""}
      onSubmit={save}
      onClose={onClose}
    >
      <TextField
        label="Name"
        value={name}
        autoFocus
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value)}
      />
      <TextArea
        label="Description"
        placeholder="What these entries are for"
        value={intent}
        onChange={(event) => setIntent(event.target.value)}
      />
    </FormDialog>
  );
}
