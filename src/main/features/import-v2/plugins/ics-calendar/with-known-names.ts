import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import type { CalendarEvent } from "./calendar-records.ts";
import { ownUidOf } from "./event-uids.ts";

interface Calendar {
  readonly calendarName: string;
  readonly calendarUid: string;
  readonly events: readonly CalendarEvent[];
}

/**
 * When "Work" was downloaded again, its file may be called "Work (1)". It keeps its name in the vault, unless it is another
 * calendar, which has no event in common with that one.
 */
export function withKnownNames<Chosen extends Calendar>(
  calendars: readonly Chosen[],
  knownBlocks: KnownBlocks,
): Chosen[] {
  const taken = new Set(calendars.map(({ calendarUid }) => calendarUid));
  return calendars.map((calendar) => {
    if (knownBlocks.find(calendar.calendarUid)) return calendar;
    const likelyName = toLikelyName(calendar.calendarName);
    for (const { uid: calendarUid, metadata } of knownBlocks.rootsFrom("")) {
      const knownName = metadata.original?.calendarName;
      if (typeof knownName !== "string" || toLikelyName(knownName) !== likelyName) continue;
      if (taken.has(calendarUid) || !sharesEvent(calendar, calendarUid, knownBlocks)) continue;
      taken.add(calendarUid);
      // The shorter one is without the browser's number and the archive's mark.
      const isShorter = knownName.length < calendar.calendarName.length;
      return { ...calendar, calendarUid, ...(isShorter && { calendarName: knownName }) };
    }
    return calendar;
  });
}

const sharesEvent = ({ events }: Calendar, knownUid: string, knownBlocks: KnownBlocks): boolean =>
  events.some((event) => {
    const own = ownUidOf(event);
    return (
      own !== "" && [own, `${knownUid}::${own}`].some((uid) => knownBlocks.find(uid)?.container === knownUid)
    );
  });
