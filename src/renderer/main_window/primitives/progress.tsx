/*
 * Draws a progress bar that is either measured or, without a value, a full-width animated one that
 * reports no current value to screen readers.
 */
import { cx } from "./cx.ts";

interface ProgressProps {
  readonly label: string;
  /** 0 to 100; none while nobody knows how much is left. */
  readonly value?: number;
  readonly className?: string;
}

export function Progress({ label, value, className }: ProgressProps) {
  // Compared with `undefined` because 0 is a known value. The drawn width is kept within bounds:
  // 130 fills 100%, and -5 fills nothing.
  const isKnown = value !== undefined;
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={isKnown ? Math.round(value) : undefined}
      className={cx("h-1.5 overflow-hidden rounded-full bg-surface-3", className)}
    >
      <div
        className={cx(
          "h-full rounded-full bg-accent-primary transition-[width] duration-300",
          !isKnown && "animate-pending",
        )}
        style={{ width: `${isKnown ? Math.min(100, Math.max(0, value)) : 100}%` }}
      />
    </div>
  );
}
