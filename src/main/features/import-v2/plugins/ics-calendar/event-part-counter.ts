/*
 * Tallies what the events of a calendar contain. `add` is called once for each event and raises
 * the running counts, and `finish` returns them grouped by kind; it resets nothing, so one counter
 * serves one tally.
 */
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";

/** What the events of a calendar hold, by which the import is measured. */
export class EventPartCounter {
  readonly #counts = { rules: 0, attendees: 0, alarms: 0, locations: 0, urls: 0, dates: 0 };

  add(event: CalendarEvent): void {
    const counts = this.#counts;
    if (event.rrule) counts.rules += 1;
    // Nobody, one attendee or a list: these add 0, 1 or the list's length. Rules, locations, URLs
    // and dates below count events instead.
    counts.attendees += [event.attendee ?? []].flat().length;
    counts.alarms += event.alarms?.length ?? 0;
    if (normalizeIcsText(event.location)) counts.locations += 1;
    if (normalizeIcsText(event.url)) counts.urls += 1;
    if (readDate(event.start)) counts.dates += 1;
  }

  finish() {
    const { rules, attendees, alarms, locations, urls, dates } = this.#counts;
    return {
      recurrence: { ruleCount: rules },
      attendees: { totalCount: attendees },
      alarms: { totalCount: alarms },
      locations: { eventCount: locations },
      links: { urlCount: urls },
      dates: { eventDateCount: dates },
    };
  }
}
