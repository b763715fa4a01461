/*
 * Wraps the Radix checkbox so that callers deal with true, false and "mixed", and adds a variant
 * with a label and a hint. The state stays with the caller: a click only reports the wanted value
 * through `onChange`, and the box changes when `checked` does.
 */
import { Check, Minus } from "lucide-react";
import { Checkbox as Base } from "radix-ui";
import { type ComponentProps, type ReactNode, useId } from "react";
import { cx } from "./cx.ts";

interface CheckboxProps extends Omit<ComponentProps<typeof Base.Root>, "checked" | "onChange"> {
  /** "mixed" when it stands for several that differ. */
  readonly checked: boolean | "mixed";
  /**
   * Never gets "mixed": Radix turns a mixed box into a checked one when it is clicked, so this is
   * called with true.
   */
  readonly onChange: (checked: boolean) => void;
}

/** The box alone, such as in a table's row. Give it a name with `aria-label`. */
export function Checkbox({ checked, onChange, className, ...box }: CheckboxProps) {
  // The caller's attributes are spread first, so that the translated `checked` and its handler win
  // over them.
  return (
    <Base.Root
      {...box}
      checked={checked === "mixed" ? "indeterminate" : checked}
      onCheckedChange={(next) => onChange(next === true)}
      className={cx(
        "inline-flex size-4 shrink-0 items-center justify-center rounded border border-border-strong bg-surface-0 text-text-inverse transition-colors hover:border-accent-primary disabled:opacity-50 data-[state=checked]:border-accent-primary data-[state=checked]:bg-accent-primary data-[state=indeterminate]:border-accent-primary data-[state=indeterminate]:bg-accent-primary dark:bg-surface-1",
        className,
      )}
    >
      <Base.Indicator>
        {checked === "mixed" ? (
          <Minus aria-hidden strokeWidth={3} className="size-3" />
        ) : (
          <Check aria-hidden strokeWidth={3} className="size-3" />
        )}
      </Base.Indicator>
    </Base.Root>
  );
}

interface CheckboxFieldProps {
  readonly label: string;
  readonly hint?: ReactNode;
  readonly checked: boolean;
  readonly disabled?: boolean;
  readonly onChange: (checked: boolean) => void;
}

/** A choice that takes effect with the rest of its form. */
export function CheckboxField({ label, hint, ...box }: CheckboxFieldProps) {
  // Ties the label and the hint to the box, and differs for each field on the page. Without a
  // hint, `aria-describedby` is left out rather than naming an element that isn't there.
  const id = useId();
  return (
    <div className="flex items-start gap-2.5">
      <Checkbox id={id} aria-describedby={hint ? `${id}-hint` : undefined} {...box} className="mt-0.5" />
      <div>
        <label htmlFor={id}>{label}</label>
        {hint && (
          <p id={`${id}-hint`} className="mt-0.5 text-text-tertiary">
            {hint}
          </p>
        )}
      </div>
    </div>
  );
}
