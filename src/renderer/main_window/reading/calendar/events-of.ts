/*
 * Reads the events of one calendar from the database. findEvents asks queryRows for the blocks in
 * the calendar's container, turns the metadata of each into an event and a rule, and returns them
 * with the total that the query reports.
 */
import {
  type CalendarEvent,
  readCalendarEvent,
  readRule,
} from "../../../../../shared/calendar/calendar-event.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";

export interface FoundEvent {
  readonly id: number;
  readonly event: CalendarEvent;
  /** How it comes again, as calendars write it: "YEARLY" for FREQ. */
  readonly rule: Fields;
}

interface EventPage {
  readonly events: readonly FoundEvent[];
  /** How many there are in all. */
  readonly total: number;
}

interface EventQuery {
  readonly filters?: readonly UiFilter[];
  readonly direction?: "asc" | "desc";
  readonly limit: number;
}

type Fields = Readonly<Record<string, unknown>>;

/** The events of a calendar, by their start. */
export async function findEvents(
  database: string,
  calendarId: number,
  { filters = [], direction = "asc", limit }: EventQuery,
): Promise<EventPage> {
  const request: RowQuery<"blocks"> = {
    database,
    entity: "blocks",
    pagination: { limit, offset: 0 },
    filters: [{ field: "container", operator: "eq", value: calendarId }, ...filters],
    sorts: [{ field: "startDate", direction }],
  };
  const { data, totalCount } = await queryRows(request);
  // A row from which readCalendarEvent makes no event is dropped, so ten rows may give nine
  // events.
  const events = data.flatMap(({ _id: id, metadata }) => {
    const { original = {} } = metadata as { original?: Fields };
    const event = readCalendarEvent(metadata);
    return event ? [{ id, event, rule: readRule(original) }] : [];
  });
  // The total is that of the query, before rows are dropped, so it can exceed the events here even
  // where the limit wasn't reached.
  return { events, total: totalCount };
}
