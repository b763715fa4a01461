/*
 * A styled Radix select whose value is held by the caller: options go in, and a choice comes out
 * through `onChange`. The trigger has two looks, framed or quiet, while the list is the same for
 * both. The list is rendered in a portal, so an ancestor that clips its content doesn't cut it
 * off.
 */
import { Check, ChevronDown } from "lucide-react";
import { Select as Base } from "radix-ui";
import { cx } from "./cx.ts";

export interface SelectOption<Value extends string = string> {
  readonly value: Value;
  readonly label: string;
  /**
   * Stands under the label in the list only. It is outside `ItemText`, which is the part that
   * Radix repeats in the trigger.
   */
  readonly hint?: string;
  /** Shown, but can't be chosen; the hint says why. */
  readonly disabled?: boolean;
}

interface SelectProps<Value extends string> {
  /** Its name for screen readers, unless a `Labelled` gives it one by `id`. */
  readonly label?: string;
  readonly id?: string;
  /**
   * Should match one of the options. Radix keeps the empty text for "nothing chosen", which shows
   * the placeholder, and throws for an item that has it as its value.
   */
  readonly value: Value;
  /**
   * Values are also the React keys, so they must be unique; labels may repeat.
   */
  readonly options: readonly SelectOption<Value>[];
  readonly placeholder?: string;
  readonly disabled?: boolean;
  /** Without a frame, for a choice that is seldom changed. */
  readonly quiet?: boolean;
  readonly className?: string;
  /**
   * Called on opening, not on closing. Its result isn't awaited, so the list opens at once with
   * the present options, and newer ones show when the caller renders again.
   */
  readonly onOpen?: () => unknown;
  /**
   * Radix calls this when the value changes; picking the option that is already chosen only closes
   * the list.
   */
  readonly onChange: (value: Value) => void;
}

/** One of several. Values must not be empty texts. */
export function Select<Value extends string>({
  label,
  options,
  onOpen,
  onChange,
  ...select
}: SelectProps<Value>) {
  // `position="popper"` places the list beside the trigger rather than over it. The
  // `--radix-select-*` sizes in its classes are set only in that mode: the list is at least as
  // wide as the trigger and stays within the room there is.
  return (
    <Base.Root
      value={select.value}
      disabled={select.disabled}
      onOpenChange={(isOpen) => isOpen && onOpen?.()}
      onValueChange={(value) => onChange(value as Value)}
    >
      <Base.Trigger
        id={select.id}
        aria-label={label}
        className={cx(
          "inline-flex items-center justify-between rounded-md whitespace-nowrap transition-colors disabled:opacity-60",
          select.quiet
            ? "h-7 gap-1 px-2 text-text-secondary hover:bg-surface-2 hover:text-text-primary data-[state=open]:bg-surface-2 dark:hover:bg-surface-3 dark:data-[state=open]:bg-surface-3"
            : "h-8 gap-2 border border-border-default bg-surface-0 px-2.5 hover:border-border-strong data-placeholder:text-text-tertiary dark:bg-surface-1",
          select.className,
        )}
      >
        <span className="min-w-0 truncate">
          <Base.Value placeholder={select.placeholder} />
        </span>
        <ChevronDown aria-hidden className="size-3.5 shrink-0 text-text-tertiary" />
      </Base.Trigger>
      <Base.Portal>
        <Base.Content
          position="popper"
          sideOffset={4}
          className="z-50 max-h-(--radix-select-content-available-height) max-w-(--radix-select-content-available-width) min-w-(--radix-select-trigger-width) animate-appear overflow-hidden rounded-lg border border-border-default bg-surface-0 p-1 wrap-anywhere shadow-floating dark:bg-surface-2"
        >
          <Base.Viewport>
            {options.map(({ value, label, hint, disabled }) => (
              <Base.Item
                key={value}
                value={value}
                disabled={disabled}
                className="flex items-center justify-between gap-4 rounded-md px-2 py-1.5 outline-none data-disabled:text-text-tertiary data-highlighted:bg-surface-2 dark:data-highlighted:bg-surface-3"
              >
                <div>
                  <Base.ItemText>{label}</Base.ItemText>
                  {hint && <p className="text-xs text-text-tertiary">{hint}</p>}
                </div>
                <Base.ItemIndicator>
                  <Check aria-hidden className="size-4 text-accent-primary" />
                </Base.ItemIndicator>
              </Base.Item>
            ))}
          </Base.Viewport>
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  );
}
