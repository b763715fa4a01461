import { type ComponentProps, type ReactNode, useId } from "react";
import { cx } from "./cx.ts";

interface FieldProps {
  readonly label: string;
  readonly hint?: ReactNode;
  /** What is wrong with the value, and what would be right. */
  readonly error?: string | null;
  readonly className?: string;
}

const INPUT =
  "w-full rounded-md border border-border-default bg-surface-0 px-2.5 text-text-primary transition-colors placeholder:text-text-tertiary hover:border-border-strong focus:border-focus focus:outline-2 focus:outline-offset-0 focus:outline-focus/30 aria-invalid:border-accent-destructive aria-invalid:focus:outline-accent-destructive/30 disabled:opacity-60 dark:bg-surface-1";

/** A line of text that something else names. */
export const TextInput = (input: Omit<ComponentProps<"input">, "className">) => (
  <input type="text" {...input} className={cx(INPUT, "h-8")} />
);

/** A line of text with its label. Its error takes the hint's place. */
export function TextField({
  label,
  hint,
  error,
  className,
  ...input
}: FieldProps & Omit<ComponentProps<"input">, "className">) {
  return (
    <Labelled label={label} hint={hint} error={error} className={className}>
      {(ids) => <TextInput {...ids} {...input} />}
    </Labelled>
  );
}

/** Several lines of text. It grows with what is typed. */
export function TextArea({
  label,
  hint,
  error,
  className,
  ...area
}: FieldProps & Omit<ComponentProps<"textarea">, "className">) {
  return (
    <Labelled label={label} hint={hint} error={error} className={className}>
      {(ids) => (
        <textarea
          {...ids}
          {...area}
          className={cx(INPUT, "field-sizing-content max-h-96 min-h-20 resize-none py-1.5")}
        />
      )}
    </Labelled>
  );
}

interface ControlIds {
  readonly id: string;
  readonly "aria-invalid"?: true;
  readonly "aria-describedby"?: string;
}

/** The label, hint and error around any control, which spreads the ids that it is given. */
export function Labelled({
  label,
  hint,
  error,
  className,
  children,
}: FieldProps & { children: (ids: ControlIds) => ReactNode }) {
  const id = useId();
  const note = error || hint;
  return (
    <div className={cx("flex flex-col gap-1.5", className)}>
      <label htmlFor={id} className="font-medium text-text-primary">
        {label}
      </label>
      {children({
        id,
        "aria-invalid": error ? true : undefined,
        "aria-describedby": note ? `${id}-note` : undefined,
      })}
      {note && (
        <p
          id={`${id}-note`}
          role={error ? "alert" : undefined}
          className={cx("text-xs", error ? "text-error-foreground" : "text-text-tertiary")}
        >
          {note}
        </p>
      )}
    </div>
  );
}
