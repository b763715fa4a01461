import { createHash } from "node:crypto";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";
import { isSingleDate, listReplacedTimes, replacedDay, replacedTime } from "./single-dates.ts";

const HASH_LENGTH = 8;
const EVENT_HASH_LENGTH = 12;
const SINGLE_DATE = /^(.*)::\d{4}-\d\d-\d\d(?:-\d+)?$/s;

/** The name under which the file is archived survives its copy, which the file's path doesn't. */
export const uidOfCalendar = (calendarName: string, archiveName: string): string =>
  `${normalizeForSourceUid(calendarName)}-${generateShortHash(archiveName)}`;

interface EventUidsOptions {
  readonly calendarUid: string;
  readonly events: readonly CalendarEvent[];
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
  readonly isOnlyFile: boolean;
  readonly knownBlocks: KnownBlocks | undefined;
}

/** Names the events of one calendar. Several files may hold the same event, also if each is imported alone. */
export class EventUids {
  readonly #options: EventUidsOptions;
  readonly #numbered = new NumberedUids();
  readonly #otherCalendars = new Map<string, boolean>();
  /** By the name of a series that the file lacks, which of its dates bears it. */
  readonly #namedLikeSeries = new Map<string, CalendarEvent | undefined>();
  #singleDates: ReadonlyMap<string, readonly CalendarEvent[]> | undefined;

  constructor(options: EventUidsOptions) {
    this.#options = options;
  }

  buildEventSourceUid(event: CalendarEvent): string {
    const { calendarUid, namedAs } = this.#options;
    const own = ownUidOf(event);
    if (own) {
      const uid = this.#isAloneWith(own) ? own : `${calendarUid}::${own}`;
      return isSingleDate(event) ? this.#nameSingleDate(event, uid) : uid;
    }
    const { summary, start, end } = namedAs.get(event) ?? event;
    const dates = [start, end].map((date) =>
      // A day begins at another time once the computer is in another time zone.
      date?.dateOnly ? date.toDateString() : (readDate(date)?.toISOString() ?? ""),
    );
    const hash = generateShortHash([normalizeIcsText(summary), ...dates].join("|"), EVENT_HASH_LENGTH);
    return this.#numbered.next(`${calendarUid}::event-${hash}`).uid;
  }

  #nameSingleDate(event: CalendarEvent, seriesUid: string): string {
    if (!this.#namedLikeSeries.has(seriesUid)) {
      this.#namedLikeSeries.set(seriesUid, this.#findNamedLikeSeries(ownUidOf(event), seriesUid));
    }
    return this.#namedLikeSeries.get(seriesUid) === event
      ? seriesUid
      : this.#numbered.next(nameDate(event, seriesUid)).uid;
  }

  /** One of the dates has the name of their series, which it keeps until that arrives. */
  #findNamedLikeSeries(own: string, seriesUid: string): CalendarEvent | undefined {
    const { events, knownBlocks } = this.#options;
    this.#singleDates ??= Map.groupBy(events.filter(isSingleDate), ownUidOf);
    const dates = this.#singleDates.get(own) ?? [];
    const known = listReplacedTimes(knownBlocks?.metadataOf(seriesUid)?.original);
    return known.length > 0
      ? known.map((time) => dates.find((date) => replacedTime(date) === time)).find(Boolean)
      : dates.find((date) => !knownBlocks?.find(nameDate(date, seriesUid)));
  }

  #isAloneWith(own: string): boolean {
    const { calendarUid, isOnlyFile, knownBlocks } = this.#options;
    if (!isOnlyFile || knownBlocks?.find(`${calendarUid}::${own}`)) return false;
    const holder = knownBlocks?.find(own)?.container;
    return !holder || holder === calendarUid || !this.#isOtherCalendar(holder);
  }

  /** A newer file of the same calendar may have another name, but holds most of its events. */
  #isOtherCalendar(holder: string): boolean {
    const known = this.#otherCalendars.get(holder);
    if (known !== undefined) return known;
    const { calendarUid, events, knownBlocks } = this.#options;
    // Whoever has both knows which of them this is.
    if (knownBlocks!.find(calendarUid)) return true;
    const shared = events.filter((event) => knownBlocks!.find(ownUidOf(event))?.container === holder);
    const isOther = shared.length < knownBlocks!.countChildren(holder) / 2;
    this.#otherCalendars.set(holder, isOther);
    return isOther;
  }
}

/** The name of the series, by that of a single date which is called after it. */
export const seriesOfSingleDate = (uid: string): string | undefined => SINGLE_DATE.exec(uid)?.[1];

export const ownUidOf = ({ uid }: Pick<CalendarEvent, "uid">): string => normalizeIcsText(uid).trim();

const nameDate = (date: CalendarEvent, seriesUid: string): string => `${seriesUid}::${replacedDay(date)}`;

const normalizeForSourceUid = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, "-")
    .replace(/^-|-$/g, "");

const generateShortHash = (text: string, length = HASH_LENGTH): string =>
  createHash("sha256").update(text).digest("hex").slice(0, length);
