import { useMutation } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
import { Problem } from "../problems/problem.tsx";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { TextField } from "./field.tsx";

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
  /** What failed: "The source could not be deleted." */
  readonly failure: string;
  /** The dialog closes when this is done, and stays with the reason when it fails. */
  readonly onConfirm: () => Promise<unknown>;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

export function ConfirmDialog({ title, consequence, danger = true, ...dialog }: ConfirmDialogProps) {
  const { typeToConfirm, onClose } = dialog;
  const [typed, setTyped] = useState("");
  const action = useMutation({ mutationFn: dialog.onConfirm, onSuccess: onClose });
  const isReady = typeToConfirm === undefined || typed.trim() === typeToConfirm;
  return (
    <Dialog
      title={title}
      description={consequence}
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind={danger ? "danger" : "primary"}
            disabled={!isReady}
            busy={action.isPending}
            onClick={() => action.mutate()}
          >
            {dialog.confirmLabel}
          </Button>
        </>
      }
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
      {action.isError && <Problem what={dialog.failure} error={action.error} />}
    </Dialog>
  );
}
