import type { ReactNode } from "react";
import { SectionHeading, type SectionHeadingProps } from "./section-heading.tsx";

/** A titled part of a screen. */
export const Section = ({ children, ...heading }: SectionHeadingProps & { readonly children: ReactNode }) => (
  <section aria-label={heading.title}>
    <SectionHeading {...heading} />
    {children}
  </section>
);
