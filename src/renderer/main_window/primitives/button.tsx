/*
 * Draws the window's text buttons: a kind picks the colours, a size the height and padding, and
 * other button attributes pass through. The order of the attributes matters: `type` stands before
 * the spread so that a caller can pass "submit", while the busy handling stands after it so that a
 * caller's attributes can't undo it.
 */
import type { LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./cx.ts";
import { Spinner } from "./spinner.tsx";

export type ButtonKind = "primary" | "normal" | "quiet" | "danger";

const KINDS: Readonly<Record<ButtonKind, string>> = {
  primary:
    "bg-accent-primary text-text-inverse shadow-raised hover:brightness-110 active:brightness-95 font-medium",
  normal:
    "bg-surface-0 text-text-primary shadow-raised ring-1 ring-inset ring-border-default hover:bg-surface-2 active:bg-surface-3 dark:bg-surface-2 dark:hover:bg-surface-3",
  quiet: "text-text-secondary hover:bg-surface-2 hover:text-text-primary active:bg-surface-3",
  danger:
    "bg-accent-destructive text-white shadow-raised hover:brightness-110 active:brightness-95 font-medium dark:text-text-inverse",
};

const SIZES = { small: "h-7 gap-1.5 px-2.5", normal: "h-8 gap-2 px-3", large: "h-10 gap-2 px-5 text-base" };

export interface ButtonProps extends ComponentProps<"button"> {
  readonly kind?: ButtonKind;
  readonly size?: keyof typeof SIZES;
  /**
   * Gives way to the spinner while the button is busy.
   */
  readonly icon?: LucideIcon;
  /** What it started still runs: it shows that, and can't be pressed again. */
  readonly busy?: boolean;
}

export function Button({ kind = "normal", size = "normal", icon: Icon, busy, ...button }: ButtonProps) {
  // While busy, this handler is replaced by one that cancels the click. That also keeps a submit
  // button from sending its form, which `aria-disabled` alone wouldn't do.
  const { onClick } = button;
  return (
    <button
      type="button"
      {...button}
      // Disabled, it would lose the focus.
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      className={cx(
        "inline-flex shrink-0 items-center justify-center rounded-md whitespace-nowrap tight:h-auto tight:min-h-8 tight:py-1 tight:max-w-full tight:whitespace-normal transition-[background-color,filter,color] duration-100 select-none disabled:opacity-50 aria-disabled:opacity-50",
        KINDS[kind],
        SIZES[size],
        button.className,
      )}
    >
      {busy ? <Spinner /> : Icon && <Icon aria-hidden className="-ml-0.5 size-4 shrink-0" />}
      {button.children}
    </button>
  );
}
