import type { CalendarEvent } from "./calendar-event.ts";

interface Differences {
  /** Such as another place. */
  readonly facts: readonly string[];
  readonly description: string;
}

/** What a single date of a series has that the others don't, besides its time. */
export function findDifferences(changed: CalendarEvent, series: CalendarEvent): Differences {
  const { description } = changed;
  const known = listFacts(series);
  return {
    facts: listFacts(changed).filter((fact) => fact && !known.includes(fact)),
    description: description === series.description ? "" : description,
  };
}

const listFacts = ({ title, location, address, attachedPages }: CalendarEvent): string[] => [
  title,
  location,
  address,
  ...attachedPages.flatMap((page) => [page.name, page.address]),
];
