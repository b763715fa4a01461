/*
 * Lays out a labelled switch with an optional hint, and leaves its state to the caller.
 */
import { Switch as Base } from "radix-ui";
import { type ReactNode, useId } from "react";

interface SwitchProps {
  readonly label: string;
  readonly hint?: ReactNode;
  /**
   * The switch is controlled: it stays as it is until the caller passes the new value that
   * `onChange` reported.
   */
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** Something that is on or off, at once: a row with its label on the left. */
export function Switch({ label, hint, checked, disabled, onChange }: SwitchProps) {
  // Unique to each instance, so that several switches on a screen keep their own labels and hints.
  // The label points to it, and the hint's id is derived from it for `aria-describedby`.
  const id = useId();
  return (
    <div className="flex items-start justify-between gap-6">
      <div className="min-w-0">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {hint && (
          <p id={`${id}-hint`} className="mt-0.5 text-text-tertiary">
            {hint}
          </p>
        )}
      </div>
      <Base.Root
        id={id}
        checked={checked}
        disabled={disabled}
        onCheckedChange={onChange}
        aria-describedby={hint ? `${id}-hint` : undefined}
        className="mt-0.5 inline-flex h-5 w-9 shrink-0 items-center rounded-full bg-surface-4 p-0.5 transition-colors data-[state=checked]:bg-accent-primary disabled:opacity-50"
      >
        <Base.Thumb className="size-4 rounded-full bg-white shadow-raised transition-transform data-[state=checked]:translate-x-4" />
      </Base.Root>
    </div>
  );
}
