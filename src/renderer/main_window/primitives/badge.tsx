/*
 * Draws a short label on one line, in the colours that belong to its tone; without a tone it is
 * neutral.
 */
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

export type Tone = "neutral" | "info" | "success" | "warning" | "danger";

/**
 * Typed by `Tone`, so a tone added there without its classes here doesn't compile.
 */
const TONES: Readonly<Record<Tone, string>> = {
  neutral: "bg-surface-2 text-text-secondary",
  info: "bg-info text-accent-info",
  success: "bg-success text-success-foreground",
  warning: "bg-warning text-warning-foreground",
  danger: "bg-accent-destructive/12 text-error-foreground",
};

export const Badge = ({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) => (
  <span
    className={cx(
      "inline-flex h-5 shrink-0 items-center gap-1 rounded px-1.5 text-xs font-medium whitespace-nowrap",
      TONES[tone],
    )}
  >
    {children}
  </span>
);
