/*
 * Fills an area that has nothing to list with a centred icon, a title and, where given, an
 * explanation and buttons.
 */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

interface EmptyStateProps {
  readonly icon: LucideIcon;
  readonly title: string;
  /** What would be here, and how it gets here. */
  readonly children?: ReactNode;
  readonly actions?: ReactNode;
}

export function EmptyState({ icon: Icon, title, children, actions }: EmptyStateProps) {
  // Centring is the safe kind: when the content is taller than the area, it starts at the top, so
  // that scrolling still reaches the icon and title.
  return (
    <div className="flex h-full min-h-64 flex-col items-center justify-center-safe overflow-y-auto px-6 py-12 text-center">
      <div className="mb-4 flex size-12 shrink-0 items-center justify-center rounded-xl bg-surface-2 text-text-tertiary">
        <Icon aria-hidden className="size-6" />
      </div>
      <h2 className="text-lg font-semibold">{title}</h2>
      {children && <div className="mt-1.5 max-w-md text-balance text-text-secondary">{children}</div>}
      {actions && <div className="mt-5 flex flex-wrap justify-center gap-2">{actions}</div>}
    </div>
  );
}
