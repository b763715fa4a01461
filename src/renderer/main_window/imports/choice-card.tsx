import { RadioGroup } from "radix-ui";
import { useId } from "react";

interface ChoiceCardProps {
  readonly value: string;
  readonly label: string;
  readonly hint: string;
}

/** One of a few ways to go on, with what it leads to. */
export function ChoiceCard({ value, label, hint }: ChoiceCardProps) {
  const hintId = useId();
  return (
    <RadioGroup.Item
      value={value}
      aria-label={label}
      aria-describedby={hintId}
      className="flex items-start gap-2.5 rounded-lg border border-border-default p-3 text-left transition-colors hover:border-border-strong data-[state=checked]:border-accent-primary data-[state=checked]:bg-accent-primary/6"
    >
      <span className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-full border border-border-strong bg-surface-0 in-data-[state=checked]:border-accent-primary">
        <RadioGroup.Indicator className="size-2 rounded-full bg-accent-primary" />
      </span>
      <span className="min-w-0">
        <span className="block font-medium break-words">{label}</span>
        <span id={hintId} className="block text-text-secondary">
          {hint}
        </span>
      </span>
    </RadioGroup.Item>
  );
}
