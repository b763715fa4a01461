/*
 * Draws a second-level heading with an optional icon before its text and a quieter note after it.
 */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";

interface SectionHeadingProps {
  readonly icon?: LucideIcon;
  /** Quietly beside it, such as a time. */
  readonly note?: ReactNode;
  readonly children: ReactNode;
}

/**
 * `icon` is renamed because JSX takes a lowercase tag for an HTML element.
 */
export const SectionHeading = ({ icon: Icon, note, children }: SectionHeadingProps) => (
  <h2 className="mb-3 flex flex-wrap items-center gap-x-2 text-base font-semibold">
    {Icon && <Icon aria-hidden className="size-4 text-text-tertiary" />}
    {children}
    {note && <span className="text-sm font-normal text-text-tertiary">{note}</span>}
  </h2>
);
