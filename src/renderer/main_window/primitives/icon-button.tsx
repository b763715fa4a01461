/*
 * Draws a square button that shows only an icon, inside a tooltip. One label serves as both the
 * accessible name and the tooltip's text, so the two can't drift apart unless a caller passes its
 * own `aria-label`, which would win.
 */
import type { LucideIcon } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./cx.ts";
import { Tooltip } from "./tooltip.tsx";

interface IconButtonProps extends Omit<ComponentProps<"button">, "children"> {
  readonly icon: LucideIcon;
  /** What it does: its name for screen readers, and its tooltip. */
  readonly label: string;
  /**
   * Only handed to the tooltip. No key is listened for here, so the caller has to handle the
   * shortcut itself, as the PDF viewer does with "Mod+=".
   */
  readonly shortcut?: string;
  readonly side?: "top" | "right" | "bottom" | "left";
  /** "primary" for the one that goes on. */
  readonly kind?: keyof typeof KINDS;
}

const KINDS = {
  quiet:
    "text-text-secondary hover:bg-surface-3/70 hover:text-text-primary active:bg-surface-3 aria-pressed:bg-surface-3 aria-pressed:text-text-primary",
  primary: "bg-accent-primary text-text-inverse shadow-raised hover:brightness-110 active:brightness-95",
};

export function IconButton({
  icon: Icon,
  label,
  shortcut,
  side,
  kind = "quiet",
  className,
  ...button
}: IconButtonProps) {
  return (
    <Tooltip text={label} shortcut={shortcut} side={side}>
      <button
        type="button"
        aria-label={label}
        {...button}
        className={cx(
          "inline-flex size-7 shrink-0 items-center justify-center rounded-md transition-colors duration-100 disabled:opacity-40",
          KINDS[kind],
          className,
        )}
      >
        <Icon aria-hidden className="size-4" />
      </button>
    </Tooltip>
  );
}
