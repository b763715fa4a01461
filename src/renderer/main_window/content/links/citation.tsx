import { createContext, type ReactNode, use } from "react";
import { AddressLink } from "./address-link.tsx";
import { siteOf } from "./site-of.ts";

/** The addresses of the web pages to which the content below refers, by the keys that its source gives them. */
export const CitedPagesContext = createContext<ReadonlyMap<string, string>>(new Map());

interface CitationProps {
  readonly citations: unknown;
  /** Stands for pages that aren't known. */
  readonly children: ReactNode;
}

/** A reference in a text: it names the sites, and leads to their pages. */
export function Citation({ citations, children }: CitationProps) {
  const pages = use(CitedPagesContext);
  const urls = Array.isArray(citations) ? citations.map(({ citationKey }) => pages.get(citationKey)) : [];
  const known = new Set(urls.filter((url) => url !== undefined));
  return (
    <span className="content-citation">
      {known.size === 0
        ? children
        : [...known].map((url) => (
            <AddressLink key={url} url={url} className="content-site">
              {siteOf(url)}
            </AddressLink>
          ))}
    </span>
  );
}
