import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import type { EarlierSource } from "../../shared/source-files/earlier-source.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import type { CalendarEvent } from "./calendar-records.ts";
import { EventUids, ownUidOf } from "./event-uids.ts";

interface Calendar {
  /** Where its file lies. */
  readonly path: string;
  readonly calendarName: string;
  readonly calendarUid: string;
  readonly events: readonly CalendarEvent[];
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
}

/**
 * When "Work" was downloaded again, its file may be called "Work (1)". It keeps its name in the vault, unless it is another
 * calendar, which has no event in common with that one. Such a one from elsewhere gets a free name, even if its file is
 * called the same.
 */
export function withKnownNames<Chosen extends Calendar>(
  calendars: readonly Chosen[],
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): Chosen[] {
  const taken = new Set(calendars.map(({ calendarUid }) => calendarUid));
  return calendars.map((calendar) => {
    const isFromElsewhere = isElsewhere(calendar, knownBlocks, earlierSource);
    const isKnown = knownBlocks.find(calendar.calendarUid) !== undefined;
    if (isKnown && !isFromElsewhere) return calendar;
    const uidAtPlace = findAtPlace(calendar.path, knownBlocks, earlierSource);
    if (uidAtPlace && !taken.has(uidAtPlace)) {
      taken.add(uidAtPlace);
      return { ...calendar, calendarUid: uidAtPlace };
    }
    const isNameTaken = isFromElsewhere && isOtherThan(calendar.calendarUid, calendar, knownBlocks);
    if (isKnown && !isNameTaken) return calendar;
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
    if (!isNameTaken) return calendar;
    const calendarUid = findFreeName(
      calendar.calendarUid,
      (uid) => taken.has(uid) || !!knownBlocks.find(uid),
    );
    taken.add(calendarUid);
    return { ...calendar, calendarUid };
  });
}

/** Whether the file of the calendar that has its name is known to lie at another place. */
function isElsewhere(
  { path, calendarUid }: Calendar,
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): boolean {
  if (!earlierSource || earlierSource.isCopy) return false;
  const names = [knownBlocks.metadataOf(calendarUid)?.sourceFile ?? []].flat();
  const noted = earlierSource.files.filter(({ name }) => names.includes(name));
  return noted.length > 0 && noted.every((file) => file.path !== path);
}

/** The calendar that this file was before, whatever it holds by now. */
function findAtPlace(
  path: string,
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): string | undefined {
  const noted = earlierSource?.files.findLast((file) => file.path === path);
  if (!noted) return undefined;
  for (const { uid, metadata } of knownBlocks.rootsFrom("")) {
    if ([metadata.sourceFile ?? []].flat().includes(noted.name)) return uid;
  }
  return undefined;
}

const isOtherThan = (knownUid: string, calendar: Calendar, knownBlocks: KnownBlocks): boolean =>
  knownBlocks.countChildren(knownUid) > 0 && !sharesEvent(calendar, knownUid, knownBlocks);

function findFreeName(name: string, isTaken: (name: string) => boolean): string {
  for (let number = 2; ; number++) if (!isTaken(`${name}-${number}`)) return `${name}-${number}`;
}

function sharesEvent({ events, namedAs }: Calendar, knownUid: string, knownBlocks: KnownBlocks): boolean {
  const uids = new EventUids({ calendarUid: knownUid, events, namedAs, isOnlyFile: true, knownBlocks });
  return events.some((event) => {
    const own = ownUidOf(event);
    const names = own === "" ? [uids.buildEventSourceUid(event)] : [own, `${knownUid}::${own}`];
    return names.some((uid) => knownBlocks.find(uid)?.container === knownUid);
  });
}
