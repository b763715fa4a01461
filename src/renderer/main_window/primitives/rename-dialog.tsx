/*
 * Asks for a new name in a form that starts with the present one, all of it selected on focus so
 * that typing replaces it. A name of nothing but spaces can't be submitted.
 */
import { useState } from "react";
import { TextField } from "./field.tsx";
import { FormDialog } from "./form-dialog.tsx";

interface RenameDialogProps {
  readonly name: string;
  /** Shown when it fails. */
  readonly failure: string;
  readonly maxLength?: number;
  /** Called with a name that differs from the present one. */
  readonly onRename: (name: string) => Promise<unknown>;
  readonly onClose: () => void;
}

export function RenameDialog({ name: present, failure, maxLength, onRename, onClose }: RenameDialogProps) {
  const [name, setName] = useState(present);
  const rename = async () => {
    // Spaces at the ends don't count as a change, and an unchanged name just closes the dialog. If
    // `onRename` rejects, the closing below is skipped and the rejection goes on to the form.
    if (name.trim() !== present) await onRename(name.trim());
    onClose();
  };
  return (
    <FormDialog
      title={`Rename “${present}”`}
      submitLabel="Rename"
      values={name}
      isReady={name.trim() !== ""}
      failure={failure}
      onSubmit={rename}
      onClose={onClose}
    >
      <TextField
        label="Name"
        value={name}
        autoFocus
        maxLength={maxLength}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value)}
      />
    </FormDialog>
  );
}
