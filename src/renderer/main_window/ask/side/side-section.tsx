/*
 * Sets a part of the side panel apart, with its title as both the heading and the accessible name.
 */
import type { ReactNode } from "react";

interface SideSectionProps {
  readonly title: string;
  readonly children: ReactNode;
}

export const SideSection = ({ title, children }: SideSectionProps) => (
  <section aria-label={title} className="border-t border-border-subtle py-4">
    <h3 className="mb-1.5 text-xs font-medium text-text-tertiary">{title}</h3>
    {children}
  </section>
);
