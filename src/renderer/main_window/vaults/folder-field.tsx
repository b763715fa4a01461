/*
 * Shows the current folder beside a button that opens a folder dialog, and hands the chosen path
 * to its owner. It keeps no path itself: the owner passes the new one back in as children. The
 * mutation tracks the dialog, so its state drives the busy button, the error text and the return
 * of the focus.
 */
import { useMutation } from "@tanstack/react-query";
import { type ReactNode, useEffect, useId, useRef } from "react";
import { Button } from "../primitives/button.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { chooseFolder } from "./folders.ts";

interface FolderFieldProps {
  readonly label: string;
  /** Where it is now. */
  readonly children: ReactNode;
  /**
   * Gives way to the error text while the last attempt stands as failed.
   */
  readonly hint?: ReactNode;
  readonly autoFocus?: boolean;
  /** Offered once another folder was chosen. */
  readonly onReset?: () => void;
  /** Shows the dialog; only for folders that need the main part's leave. */
  readonly choose?: () => Promise<string | null>;
  readonly onChoose: (path: string) => void;
}

/** A folder that the user chooses in the system's dialog. */
export function FolderField({
  label,
  hint,
  autoFocus,
  onReset,
  onChoose,
  children,
  choose = chooseFolder,
}: FolderFieldProps) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const choice = useMutation({
    mutationFn: () => choose(),
    // Null means that the dialog was canceled. The owner hears nothing then and its folder stays.
    onSuccess: (chosen) => chosen && onChoose(chosen),
  });
  // Turns false again during each new attempt, so the effect below also runs after the second and
  // later answers.
  const hasAnswer = choice.isSuccess || choice.isError;
  useEffect(() => {
    // A button that can't be pressed for a while loses the focus.
    if (hasAnswer) button.current?.focus();
  }, [hasAnswer]);
  return (
    <fieldset className="flex min-w-0 flex-col gap-1.5" aria-describedby={`${id}-hint`}>
      <legend className="mb-1.5 font-medium">{label}</legend>
      <div className="flex items-center gap-2">
        <div className="flex h-8 min-w-0 flex-1 items-center rounded-md bg-surface-2 px-2.5 text-text-secondary">
          {children}
        </div>
        <Button ref={button} autoFocus={autoFocus} busy={choice.isPending} onClick={() => choice.mutate()}>
          Choose folder
        </Button>
      </div>
      <div id={`${id}-hint`} className="text-xs text-text-tertiary">
        {choice.isError ? (
          <p role="alert" className="text-error-foreground">
            {explainBriefly(choice.error)}
          </p>
        ) : (
          hint
        )}
        {onReset && (
          <button
            type="button"
            onClick={() => {
              // The undo button may vanish with the reset, so the focus moves to one that stays.
              onReset();
              button.current?.focus();
            }}
            className="mt-1 block rounded text-text-link underline underline-offset-2"
          >
            Undo this choice
          </button>
        )}
      </div>
    </fieldset>
  );
}
