/*
 * Frames a part of a screen as a section that takes its accessible name from the title, with the
 * content below an optional header. The header is drawn when there is a title or an action, and
 * the description belongs to it, so a description needs one of these beside it.
 */
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface PanelProps {
  readonly title?: string;
  readonly description?: ReactNode;
  readonly actions?: ReactNode;
  readonly className?: string;
  readonly children?: ReactNode;
}

/** A titled part of a screen, in a frame of its own. */
export function Panel({ title, description, actions, className, children }: PanelProps) {
  return (
    <section
      aria-label={title}
      className={cx("rounded-xl border border-border-subtle bg-surface-0 p-4 dark:bg-surface-1", className)}
    >
      {(title || actions) && (
        <header className="mb-3 flex items-start justify-between gap-4">
          <div>
            <h2 className="font-semibold">{title}</h2>
            {description && <div className="mt-0.5 text-text-secondary">{description}</div>}
          </div>
          {actions && <div className="flex items-center gap-1.5">{actions}</div>}
        </header>
      )}
      {children}
    </section>
  );
}
