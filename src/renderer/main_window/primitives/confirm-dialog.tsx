import { type ReactNode, useState } from "react";
import { TextField } from "./field.tsx";
import { FormDialog } from "./form-dialog.tsx";

interface ConfirmDialogProps {
  /** A question: "Delete “Letters”?" */
  readonly title: string;
  /** What it changes, and whether it can be undone. */
  readonly consequence: ReactNode;
  /** What the button does: "Delete source". */
  readonly confirmLabel: string;
  readonly danger?: boolean;
  /** For what can't be undone and holds much: the user types this first. */
  readonly typeToConfirm?: string;
  /** Whether all is chosen that must be. */
  readonly isReady?: boolean;
  /** What failed: "The source could not be deleted." */
  readonly failure: string;
  /** The dialog closes when this is done, and stays with the reason when it fails. */
  readonly onConfirm: () => Promise<unknown>;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

export function ConfirmDialog({
  typeToConfirm,
  onClose,
  danger = true,
  isReady = true,
  ...dialog
}: ConfirmDialogProps) {
  const [typed, setTyped] = useState("");
  const confirm = async () => {
    await dialog.onConfirm();
    onClose();
  };
  return (
    <FormDialog
      title={dialog.title}
      description={dialog.consequence}
      submitLabel={dialog.confirmLabel}
      danger={danger}
      isReady={isReady && (typeToConfirm === undefined || typed.trim() === typeToConfirm)}
      failure={dialog.failure}
      onSubmit={confirm}
      onClose={onClose}
    >
      {dialog.children}
      {typeToConfirm !== undefined && (
        <TextField
          label={`Type “${typeToConfirm}” to go on`}
          value={typed}
          autoComplete="off"
          onChange={(event) => setTyped(event.target.value)}
        />
      )}
    </FormDialog>
  );
}
