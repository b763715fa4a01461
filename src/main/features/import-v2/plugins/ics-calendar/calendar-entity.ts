/*
 * Sums up a whole calendar as one archive entity: its name, how many events it has, the span of
 * their dates, and whether some recur or have attendees. The version and product id come from the
 * calendar's own component, which may be missing.
 */
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { CalendarShapes } from "../../shared/vocabulary/shapes.ts";
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeOptionalIcsText } from "./ics-text.ts";

export function extractCalendarEntity(
  name: string,
  events: readonly CalendarEvent[],
  calendarComponent: PlainRecord | undefined,
) {
  // The creation date wins over the start, so an event made on 1 January for 1 March counts as 1
  // January. One with neither adds nothing.
  const dates = events
    .flatMap(({ created, start }) => readDate(created) ?? readDate(start) ?? [])
    .sort((one, other) => one.getTime() - other.getTime());
  // Sorting put the earliest date first and the latest last. Without dates both are undefined.
  return {
    entity: {
      type: EntityType.Archive,
      subtype: "export-archive",
      properties: {
        calendar_name: name,
        event_count: events.length,
        earliest_event_date: dates[0],
        latest_event_date: dates.at(-1),
        has_recurring_events: events.some(({ rrule }) => rrule !== undefined),
        has_attendees: events.some(({ attendee }) => attendee !== undefined),
        calendar_version: normalizeOptionalIcsText(calendarComponent?.version),
        calendar_product_id: normalizeOptionalIcsText(calendarComponent?.prodid),
      },
    },
    shape: CalendarShapes.container.archive(),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}
