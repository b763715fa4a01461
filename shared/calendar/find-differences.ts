import type { AttachedPage, CalendarEvent } from "./calendar-event.ts";

interface Differences {
  /** Such as another place. */
  readonly facts: readonly string[];
  readonly pages: readonly AttachedPage[];
  readonly description: string;
}

/** What a single date of a series has that the others don't, besides its time. */
export function findDifferences(changed: CalendarEvent, series: CalendarEvent): Differences {
  const { title, location, description } = changed;
  const knownFacts = [series.title, series.location];
  const knownAddresses = listPages(series).map(({ address }) => address);
  return {
    facts: [title, location].filter((fact) => fact && !knownFacts.includes(fact)),
    pages: listPages(changed).filter(({ address }) => !knownAddresses.includes(address)),
    description: description === series.description ? "" : description,
  };
}

const listPages = ({ address, attachedPages }: CalendarEvent): AttachedPage[] => [
  ...(address ? [{ name: "", address }] : []),
  ...attachedPages,
];
