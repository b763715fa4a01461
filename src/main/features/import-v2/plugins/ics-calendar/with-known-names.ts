import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import type { EarlierSource } from "../../shared/source-files/earlier-source.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import type { CalendarEvent } from "./calendar-records.ts";
import { EventUids, ownUidOf, seriesOfSingleDate } from "./event-uids.ts";
import { normalizeIcsText } from "./ics-text.ts";

interface Calendar {
  /** Where its file lies. */
  readonly path: string;
  readonly calendarName: string;
  readonly calendarUid: string;
  readonly events: readonly CalendarEvent[];
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
  readonly calendarComponent: PlainRecord | undefined;
}

/** By which the vault may know a calendar, with what speaks for that. */
interface Candidate {
  readonly calendarUid: string;
  readonly calendarName?: string;
  readonly isAtPlace: boolean;
  readonly isCalledSo: boolean;
  readonly sharedEvents: number;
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
  const taken = new Set(earlierSource?.isCopy ? [] : calendars.map(({ calendarUid }) => calendarUid));
  return calendars.map((calendar) => {
    taken.delete(calendar.calendarUid);
    const [known] = listCandidates(calendar, knownBlocks, earlierSource)
      .filter(({ calendarUid }) => !taken.has(calendarUid))
      .sort(byLikeness);
    const isFree = (uid: string) => !taken.has(uid) && !knownBlocks.find(uid);
    const calendarUid = known?.calendarUid ?? findFreeName(calendar.calendarUid, isFree);
    // The archive may have several states of one.
    if (!earlierSource?.isCopy) taken.add(calendarUid);
    return { ...calendar, calendarUid, calendarName: known?.calendarName ?? calendar.calendarName };
  });
}

/** Two calendars may share an invitation. */
const byLikeness = (one: Candidate, other: Candidate): number =>
  other.sharedEvents - one.sharedEvents ||
  Number(other.isAtPlace) - Number(one.isAtPlace) ||
  Number(other.isCalledSo) - Number(one.isCalledSo);

function listCandidates(
  calendar: Calendar,
  knownBlocks: KnownBlocks,
  earlierSource: EarlierSource | undefined,
): Candidate[] {
  const likelyName = toLikelyName(calendar.calendarName);
  return knownBlocks.rootsFrom("").flatMap(({ uid: calendarUid, metadata }): Candidate[] => {
    const places = listPlaces(metadata, earlierSource);
    const isAtPlace = places.includes(calendar.path);
    const isCalledSo = calendarUid === calendar.calendarUid;
    const knownName = metadata.original?.calendarName;
    const isLikely = typeof knownName === "string" && toLikelyName(knownName) === likelyName;
    const sharedEvents = countShared(calendar, calendarUid, knownBlocks);
    // Many files are called "basic", also those of other people.
    const isOther = areCalledApart(calendar.calendarComponent, metadata.original);
    const isNamesake = !isOther && (isAtPlace || isCalledSo || isLikely);
    // One that was renamed holds most of what it had.
    if (!isNamesake && sharedEvents <= knownBlocks.countChildren(calendarUid) / 2) return [];
    if (sharedEvents === 0) {
      const mayBeNewVersion = isAtPlace || (isCalledSo && places.length === 0);
      const isSame = mayBeNewVersion
        ? isNewVersionOf(calendarUid, calendar, knownBlocks)
        : isCalledSo && knownBlocks.countChildren(calendarUid) === 0;
      if (!isSame) return [];
    }
    // The shorter one is without the browser's number and the archive's mark.
    const isShorter = isLikely && knownName.length < calendar.calendarName.length;
    return [
      { calendarUid, isAtPlace, isCalledSo, sharedEvents, ...(isShorter && { calendarName: knownName }) },
    ];
  });
}

/** By the names that calendars have in their programs. */
function areCalledApart(one: PlainRecord = {}, other: PlainRecord = {}): boolean {
  const [name, otherName] = [one, other].map((each) => normalizeIcsText(each["WR-CALNAME"]).trim());
  return Boolean(name && otherName && name !== otherName);
}

/** Where the files of a calendar lie, as far as that is known. */
function listPlaces({ sourceFile = [] }: BlockMetadata, source: EarlierSource | undefined): string[] {
  if (!source || source.isCopy) return [];
  const names = [sourceFile].flat();
  return source.files.filter(({ name }) => names.includes(name)).map(({ path }) => path);
}

/** Some programs give all events other ids in each file. A file without events was emptied. */
function isNewVersionOf(knownUid: string, { events }: Calendar, knownBlocks: KnownBlocks): boolean {
  const known = knownBlocks.childrenOf(knownUid);
  if (known.length === 0 || events.length === 0) return true;
  const titles = new Set(
    known.map(({ uid }) => normalizeIcsText(knownBlocks.metadataOf(uid)?.original?.summary)),
  );
  return events.filter(({ summary }) => titles.has(normalizeIcsText(summary))).length >= events.length / 2;
}

function findFreeName(name: string, isFree: (name: string) => boolean): string {
  if (isFree(name)) return name;
  for (let number = 2; ; number++) if (isFree(`${name}-${number}`)) return `${name}-${number}`;
}

function countShared({ events, namedAs }: Calendar, knownUid: string, knownBlocks: KnownBlocks): number {
  const uids = new EventUids({ calendarUid: knownUid, namedAs, isOnlyFile: true, knownBlocks });
  // Its dates may be all that the vault has of a series.
  const series = new Set(knownBlocks.childrenOf(knownUid).map(({ uid }) => seriesOfSingleDate(uid)));
  return events.filter((event) => {
    const own = ownUidOf(event);
    const names = own === "" ? [uids.buildEventSourceUid(event)] : [own, `${knownUid}::${own}`];
    return names.some((uid) => series.has(uid) || knownBlocks.find(uid)?.container === knownUid);
  }).length;
}
