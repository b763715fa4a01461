import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import type { EarlierSource } from "../../shared/source-files/earlier-source.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import type { CalendarEvent } from "./calendar-records.ts";
import { EventUids, ownUidOf } from "./event-uids.ts";
import { normalizeIcsText } from "./ics-text.ts";

interface Calendar {
  /** Where its file lies. */
  readonly path: string;
  readonly calendarName: string;
  readonly calendarUid: string;
  readonly events: readonly CalendarEvent[];
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
}

/**
 * Each chosen calendar keeps the name that it has in the vault, whatever its file is called by now: "Work (1)" may be "Work",
 * downloaded again. One that the vault doesn't have gets a free name, even if its file has taken the place of another one.
 */
export function withKnownNames<Chosen extends Calendar>(
  calendars: readonly Chosen[],
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): Chosen[] {
  const taken = new Set(calendars.map(({ calendarUid }) => calendarUid));
  return calendars.map((calendar) => {
    taken.delete(calendar.calendarUid);
    const isFree = (uid: string) => !taken.has(uid);
    const known =
      findAtPlace(calendar, isFree, knownBlocks, earlierSource) ??
      findNamesake(calendar, isFree, knownBlocks, earlierSource) ??
      findDownloadedAgain(calendar, isFree, knownBlocks);
    const isNew = (uid: string) => isFree(uid) && !knownBlocks.find(uid);
    const named = { ...calendar, ...(known ?? { calendarUid: findFreeName(calendar.calendarUid, isNew) }) };
    taken.add(named.calendarUid);
    return named;
  });
}

type KnownCalendar = Pick<Calendar, "calendarUid"> & Partial<Pick<Calendar, "calendarName">>;
type IsFree = (uid: string) => boolean;

/** The calendar that this very file was before. */
function findAtPlace(
  calendar: Calendar,
  isFree: IsFree,
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): KnownCalendar | undefined {
  const names = new Set(
    earlierSource?.files.filter(({ path }) => path === calendar.path).map(({ name }) => name),
  );
  if (names.size === 0) return undefined;
  const { uid } =
    knownBlocks
      .rootsFrom("")
      .findLast(
        ({ uid, metadata }) =>
          [metadata.sourceFile ?? []].flat().some((name) => names.has(name)) &&
          isFree(uid) &&
          isNewVersionOf(uid, calendar, knownBlocks),
      ) ?? {};
  return uid === undefined ? undefined : { calendarUid: uid };
}

/** The calendar of its name. If the file of that one is known to lie elsewhere, both must have an event in common. */
function findNamesake(
  calendar: Calendar,
  isFree: IsFree,
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): KnownCalendar | undefined {
  const { calendarUid } = calendar;
  if (!isFree(calendarUid) || !knownBlocks.find(calendarUid)) return undefined;
  const isSame = isElsewhere(calendar, knownBlocks, earlierSource)
    ? knownBlocks.countChildren(calendarUid) === 0 || sharesEvent(calendar, calendarUid, knownBlocks)
    : earlierSource?.isCopy || isNewVersionOf(calendarUid, calendar, knownBlocks);
  return isSame ? { calendarUid } : undefined;
}

function findDownloadedAgain(
  calendar: Calendar,
  isFree: IsFree,
  knownBlocks: KnownBlocks,
): KnownCalendar | undefined {
  const likelyName = toLikelyName(calendar.calendarName);
  for (const { uid: calendarUid, metadata } of knownBlocks.rootsFrom("")) {
    const knownName = metadata.original?.calendarName;
    if (typeof knownName !== "string" || toLikelyName(knownName) !== likelyName) continue;
    if (!isFree(calendarUid) || !sharesEvent(calendar, calendarUid, knownBlocks)) continue;
    // The shorter one is without the browser's number and the archive's mark.
    const isShorter = knownName.length < calendar.calendarName.length;
    return { calendarUid, ...(isShorter && { calendarName: knownName }) };
  }
  return undefined;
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

/** Some programs give all events other ids in each file. A file without events was emptied. */
function isNewVersionOf(knownUid: string, calendar: Calendar, knownBlocks: KnownBlocks): boolean {
  const { events } = calendar;
  const known = knownBlocks.childrenOf(knownUid);
  if (known.length === 0 || events.length === 0 || sharesEvent(calendar, knownUid, knownBlocks)) return true;
  const titles = new Set(
    known.map(({ uid }) => normalizeIcsText(knownBlocks.metadataOf(uid)?.original?.summary)),
  );
  return events.filter(({ summary }) => titles.has(normalizeIcsText(summary))).length >= events.length / 2;
}

function findFreeName(name: string, isNew: IsFree): string {
  if (isNew(name)) return name;
  for (let number = 2; ; number++) if (isNew(`${name}-${number}`)) return `${name}-${number}`;
}

function sharesEvent({ events, namedAs }: Calendar, knownUid: string, knownBlocks: KnownBlocks): boolean {
  const uids = new EventUids({ calendarUid: knownUid, events, namedAs, isOnlyFile: true, knownBlocks });
  return events.some((event) => {
    const own = ownUidOf(event);
    const names = own === "" ? [uids.buildEventSourceUid(event)] : [own, `${knownUid}::${own}`];
    return names.some((uid) => knownBlocks.find(uid)?.container === knownUid);
  });
}
