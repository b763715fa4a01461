/*
 * Lays out a section's title with an optional note beside it; an empty stretching element pushes
 * the actions to the right edge.
 */
import type { ReactNode } from "react";

export interface SectionHeadingProps {
  readonly title: string;
  /** Quietly beside the title, such as a count. */
  readonly note?: ReactNode;
  readonly actions?: ReactNode;
}

export const SectionHeading = ({ title, note, actions }: SectionHeadingProps) => (
  <header className="mb-3 flex min-h-7 items-center gap-2">
    <h2 className="text-base font-semibold">{title}</h2>
    {note && <span className="text-text-tertiary tabular-nums">{note}</span>}
    <div className="flex-1" />
    {actions}
  </header>
);
