/*
 * Wraps Radix's popover with the app's look, and passes placement and open state through to it.
 * The trigger is merged into the given element by `asChild`, so that must be a single element that
 * accepts a ref and props.
 */
import { Popover as Base } from "radix-ui";
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface PopoverProps {
  /** One button. */
  readonly trigger: ReactNode;
  /** Its name for screen readers. */
  readonly label: string;
  readonly align?: "start" | "center" | "end";
  readonly side?: "top" | "right" | "bottom" | "left";
  readonly className?: string;
  /** The content goes to the edges. */
  readonly flush?: boolean;
  /**
   * Left out, Radix keeps the open state itself. Once given, the caller owns it and must update it
   * from `onOpenChange`, or the popover stays as it is.
   */
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
  readonly children: ReactNode;
}

/** A small panel beside its button, for what a menu can't hold. */
export function Popover({ trigger, label, className, flush, children, ...popover }: PopoverProps) {
  return (
    <Base.Root open={popover.open} onOpenChange={popover.onOpenChange}>
      <Base.Trigger asChild>{trigger}</Base.Trigger>
      <Base.Portal>
        <Base.Content
          aria-label={label}
          align={popover.align ?? "end"}
          side={popover.side}
          sideOffset={6}
          collisionPadding={8}
          className={cx(
            "z-40 max-h-(--radix-popover-content-available-height) animate-appear overflow-y-auto rounded-lg border border-border-default bg-surface-0 shadow-floating outline-none dark:bg-surface-2",
            !flush && "p-3",
            className,
          )}
        >
          {children}
        </Base.Content>
      </Base.Portal>
    </Base.Root>
  );
}
