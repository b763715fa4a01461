import type { ReactNode } from "react";

interface SectionProps {
  readonly title: string;
  /** Quietly beside the title, such as a count. */
  readonly note?: ReactNode;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** A titled part of a screen. */
export const Section = ({ title, note, actions, children }: SectionProps) => (
  <section aria-label={title}>
    <header className="mb-3 flex min-h-7 items-center gap-2">
      <h2 className="text-base font-semibold">{title}</h2>
      {note && <span className="text-text-tertiary tabular-nums">{note}</span>}
      <div className="flex-1" />
      {actions}
    </header>
    {children}
  </section>
);
