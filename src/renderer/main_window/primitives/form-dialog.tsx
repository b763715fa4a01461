import { type ComponentProps, type ReactNode, useId } from "react";
import { useIsWaiting } from "../notifications/waiting.ts";
import { WaitingNote } from "../notifications/waiting-note.tsx";
import { Problem } from "../problems/problem.tsx";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { useSubmission } from "./use-submission.ts";

interface FormDialogProps {
  readonly title: string;
  readonly description?: ReactNode;
  /** "small" unless there is much in it. */
  readonly width?: ComponentProps<typeof Dialog>["width"];
  /** What the button does: "Rename". */
  readonly submitLabel: string;
  /** "Cancel", unless something else is left than the whole matter. */
  readonly cancelLabel?: string;
  readonly danger?: boolean;
  /** What is in the fields. */
  readonly values?: unknown;
  readonly isReady?: boolean;
  /** What failed: "The vault could not be renamed." */
  readonly failure: string;
  /** Closes the dialog itself when it is done. */
  readonly onSubmit: () => Promise<unknown>;
  readonly onClose: () => void;
  readonly children?: ReactNode;
}

/** Fields that are sent together. What was typed stays when that fails. */
export function FormDialog({
  title,
  description,
  width = "small",
  cancelLabel = "Cancel",
  onClose,
  children,
  isReady = true,
  ...form
}: FormDialogProps) {
  const id = useId();
  const submission = useSubmission(form.onSubmit, form.values);
  // A change that waits for others will be made in any case.
  const isWaiting = useIsWaiting() && submission.isPending;
  return (
    <Dialog
      title={title}
      description={description}
      width={width}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>{isWaiting ? "Close" : cancelLabel}</Button>
          <Button
            type="submit"
            form={id}
            kind={form.danger ? "danger" : "primary"}
            disabled={!isReady}
            busy={submission.isPending}
          >
            {form.submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={id}
        className="flex flex-col gap-5 empty:hidden"
        onSubmit={(event) => {
          event.preventDefault();
          if (isReady && !submission.isPending) submission.mutate();
        }}
      >
        {children}
        {submission.isPending && <WaitingNote />}
        {submission.isError && <Problem what={form.failure} error={submission.error} />}
      </form>
    </Dialog>
  );
}
