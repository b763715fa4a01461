import type { ReactNode } from "react";
import { InternalLink } from "./internal-link.tsx";

interface PageNameProps {
  readonly name: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Leads to the page of a tag, an attribute or a day. */
export const PageName = ({ name, ...link }: PageNameProps) => (
  <InternalLink target={{ kind: "page", id: name }} text={name} {...link} />
);
