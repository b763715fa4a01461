import { type ReactNode, useId } from "react";
import { Button } from "../primitives/button.tsx";
import { Dialog } from "../primitives/dialog.tsx";
import { Problem } from "../problems/problem.tsx";
import { useSubmission } from "./use-submission.ts";
import { closeVaultDialog } from "./vault-dialog-state.ts";

interface VaultFormDialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  readonly submitLabel: string;
  /** What is in the fields. */
  readonly values: unknown;
  readonly isReady: boolean;
  /** What failed: "The vault could not be renamed." */
  readonly failure: string;
  /** Closes the dialog itself when it is done. */
  readonly onSubmit: () => Promise<unknown>;
  readonly children: ReactNode;
}

/** Fields that are sent together. What was typed stays when that fails. */
export function VaultFormDialog({ title, description, children, ...form }: VaultFormDialogProps) {
  const id = useId();
  const submission = useSubmission(form.onSubmit, form.values);
  return (
    <Dialog
      title={title}
      description={description}
      width="small"
      onClose={closeVaultDialog}
      actions={
        <>
          <Button onClick={closeVaultDialog}>Cancel</Button>
          <Button type="submit" form={id} kind="primary" disabled={!form.isReady} busy={submission.isPending}>
            {form.submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={id}
        className="flex flex-col gap-5"
        onSubmit={(event) => {
          event.preventDefault();
          if (form.isReady && !submission.isPending) submission.mutate();
        }}
      >
        {children}
        {submission.isError && <Problem what={form.failure} error={submission.error} />}
      </form>
    </Dialog>
  );
}
