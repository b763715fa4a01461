/*
 * Lists the web pages of a message, cut short until the reader asks for all of them. That choice
 * is kept outside the component, by the identity of the sources object, so a list that is mounted
 * again with the same object starts open.
 */
import { useState } from "react";
import { withoutOverrides } from "../../content/content-tree.ts";
import { AddressLink } from "../../content/links/address-link.tsx";
import { Button } from "../../primitives/button.tsx";
import { FIRST_SOURCES, type WebSources } from "./web-sources.ts";

/** Those of which the reader wanted to see all. */
const opened = new WeakSet<WebSources>();

/** The web pages on which a message rests. */
export function SourceList({ sources, title }: { sources: WebSources; title?: string | undefined }) {
  const { list } = sources;
  const [isOpen, setOpen] = useState(opened.has(sources));
  // One source too many is shown rather than hidden behind a button: with FIRST_SOURCES at 5, six
  // are listed in full, while seven are cut to five.
  const isCut = !isOpen && list.length > FIRST_SOURCES + 1;
  const open = () => {
    // The set outlives this component but renders nothing; the state below does that.
    opened.add(sources);
    setOpen(true);
  };
  return (
    <div className={title ? "pt-4 text-sm" : "pb-3 text-sm"}>
      {title && <p className="text-xs font-medium text-text-tertiary">{title}</p>}
      <ul>
        {(isCut ? list.slice(0, FIRST_SOURCES) : list).map((source) => (
          <li key={source.url} className="truncate pt-1">
            <AddressLink url={source.url} className="hover:underline">
              {source.title !== source.url && `${withoutOverrides(source.title)} `}
              <span className="text-text-tertiary">
                {source.url.replace(/^https?:\/\/(?:www\.)?|\/$/g, "")}
              </span>
            </AddressLink>
          </li>
        ))}
      </ul>
      {isCut && (
        <Button kind="quiet" size="small" className="mt-1 -ml-2.5" onClick={open}>
          Show all {list.length} sources
        </Button>
      )}
    </div>
  );
}
