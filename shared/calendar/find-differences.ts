import type { CalendarEvent } from "./calendar-event.ts";

interface Differences {
  /** Such as another place. */
  readonly facts: readonly string[];
  readonly description: string;
}

/** What a single date of a series has that the others don't, besides its time. */
export function findDifferences(changed: CalendarEvent, series: CalendarEvent): Differences {
  const { title, location, address, description } = changed;
  const known = [series.title, series.location, series.address];
  return {
    facts: [title, location, address].filter((fact) => fact && !known.includes(fact)),
    description: description === series.description ? "" : description,
  };
}
