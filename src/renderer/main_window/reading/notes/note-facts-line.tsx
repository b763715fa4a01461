/*
 * Draws the facts that readNoteFacts found as a row of items: tags that lead to a search, the
 * reminder, the place and the address of origin. Each item is left out when its fact is empty.
 */
import { Bell, Link, type LucideIcon, MapPin } from "lucide-react";
import type { ReactNode } from "react";
import { AddressLink } from "../../content/links/address-link.tsx";
import { siteOf } from "../../content/links/site-of.ts";
import { formatMoment } from "../../formats/times.ts";
import { hrefTo } from "../../routing/route.ts";
import type { NoteFacts } from "./note-facts.ts";

/** Stands below the title of a note. */
export function NoteFactsLine({ facts }: { readonly facts: NoteFacts }) {
  const { tags, address, place, reminder } = facts;
  // With no facts the list has no children, and empty:hidden takes its margin away as well. An
  // item drawn without content would defeat that, hence the check of the tags' length.
  return (
    <ul className="mt-2 flex flex-wrap gap-x-4 gap-y-1 text-sm text-text-secondary empty:hidden">
      {tags.length > 0 && (
        <li className="flex flex-wrap gap-x-2">
          {tags.map((tag) => (
            <a key={tag} href={searchFor(tag)} className="text-text-link hover:underline">
              #{tag}
            </a>
          ))}
        </li>
      )}
      {reminder && (
        <Fact icon={Bell}>
          {formatMoment(Date.parse(reminder.time))}
          {reminder.isDone && ", done"}
        </Fact>
      )}
      {place && <Fact icon={MapPin}>{place}</Fact>}
      {address && (
        <Fact icon={Link}>
          <AddressLink url={address} className="hover:underline">
            {siteOf(address)}
          </AddressLink>
        </Fact>
      )}
    </ul>
  );
}

/**
 * The quotes belong to the query: the tag sea searches for "sea", quotes included.
 */
const searchFor = (property: string): string => hrefTo("/search", { q: `"${property}"` });

/**
 * The icon is renamed because JSX takes a lower-case name for an HTML element.
 */
const Fact = ({ icon: Icon, children }: { readonly icon: LucideIcon; readonly children: ReactNode }) => (
  <li className="flex items-center gap-1.5">
    <Icon aria-hidden className="size-3.5 text-text-tertiary" />
    <span>{children}</span>
  </li>
);
