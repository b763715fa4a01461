import { isDay, toLocalDayOfKnownTime } from "../reading/to-local-day.ts";
import { recordOf } from "../values.ts";

type Fields = Readonly<Record<string, unknown>>;

/**
 * When an event begins or ends here, by one of its dates, all of them and its metadata. One that takes whole days is stored
 * as these begin in Greenwich. If only one date is such a moment, or the event says so, it is a time like any other.
 */
export function toEventTime(
  date: number,
  dates: Readonly<Record<string, number>>,
  { entity }: Fields,
): number {
  const { type, properties } = recordOf(entity);
  const isTimed = type === "Event" && recordOf(properties).is_all_day !== true;
  return !isTimed && Object.values(dates).every(isDay) ? toLocalDayOfKnownTime(date) : date;
}
