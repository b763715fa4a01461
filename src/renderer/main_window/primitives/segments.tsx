/*
 * Shows a few options side by side as a Radix radio group, so they behave as one choice for the
 * keyboard and screen readers. The caller holds the value, and the marked segment moves only when
 * it passes the new one back.
 */
import type { LucideIcon } from "lucide-react";
import { RadioGroup } from "radix-ui";

interface SegmentsProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  /**
   * Each `value` is the React key and the radio's value at once, so no two options may share one.
   */
  readonly options: readonly { value: Value; label: string; icon?: LucideIcon }[];
  readonly onChange: (value: Value) => void;
}

/** One of two to four, all in sight. */
export function Segments<Value extends string>({ label, value, options, onChange }: SegmentsProps<Value>) {
  // Radix reports a plain string. The cast back to `Value` holds because the items are made from
  // `options` alone.
  return (
    <RadioGroup.Root
      aria-label={label}
      orientation="horizontal"
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      className="inline-flex min-h-8 flex-wrap items-center gap-0.5 rounded-lg bg-surface-2 p-0.5"
    >
      {options.map(({ value, label, icon: Icon }) => (
        <RadioGroup.Item
          key={value}
          value={value}
          className="inline-flex min-h-7 items-center gap-1.5 rounded-md px-2.5 whitespace-nowrap tight:whitespace-normal text-text-secondary transition-colors hover:text-text-primary data-[state=checked]:bg-surface-0 data-[state=checked]:text-text-primary data-[state=checked]:shadow-raised dark:data-[state=checked]:bg-surface-4"
        >
          {Icon && <Icon aria-hidden className="size-4" />}
          {label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
