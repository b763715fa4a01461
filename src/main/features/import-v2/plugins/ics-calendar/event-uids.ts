import { createHash } from "node:crypto";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";
import { isSingleDate, nameSingleDate } from "./single-dates.ts";

const HASH_LENGTH = 8;
const EVENT_HASH_LENGTH = 12;
const SINGLE_DATE = /^(.*)::\d{4}-\d\d-\d\d(?:-\d+)?$/s;

/** The name under which the file is archived survives its copy, which the file's path doesn't. */
export const uidOfCalendar = (calendarName: string, archiveName: string): string =>
  `${normalizeForSourceUid(calendarName)}-${generateShortHash(archiveName)}`;

interface EventUidsOptions {
  readonly calendarUid: string;
  readonly namedAs: ReadonlyMap<CalendarEvent, CalendarEvent>;
  readonly isOnlyFile: boolean;
  readonly knownBlocks: KnownBlocks | undefined;
}

/** Names the events of one calendar. Several files may hold the same event, also if each is imported alone. */
export class EventUids {
  readonly #options: EventUidsOptions;
  readonly #numbered = new NumberedUids();

  constructor(options: EventUidsOptions) {
    this.#options = options;
  }

  buildEventSourceUid(event: CalendarEvent): string {
    const { calendarUid, namedAs } = this.#options;
    const own = ownUidOf(event);
    if (own) {
      const nameIn = (series: string) => (isSingleDate(event) ? nameSingleDate(event, series) : series);
      const uid = nameIn(this.#isAloneWith(own, nameIn(own)) ? own : `${calendarUid}::${own}`);
      return isSingleDate(event) ? this.#numbered.next(uid).uid : uid;
    }
    const { summary, start, end } = namedAs.get(event) ?? event;
    const dates = [start, end].map((date) =>
      // A day begins at another time once the computer is in another time zone.
      date?.dateOnly ? date.toDateString() : (readDate(date)?.toISOString() ?? ""),
    );
    const hash = generateShortHash([normalizeIcsText(summary), ...dates].join("|"), EVENT_HASH_LENGTH);
    return this.#numbered.next(`${calendarUid}::event-${hash}`).uid;
  }

  /** Another calendar may have the same event, or others of its series. */
  #isAloneWith(own: string, name: string): boolean {
    const { calendarUid, isOnlyFile, knownBlocks } = this.#options;
    const known = knownBlocks?.find(name) ?? knownBlocks?.find(own);
    if (known) return known.container === calendarUid;
    return isOnlyFile && ![name, own].some((each) => knownBlocks?.find(`${calendarUid}::${each}`));
  }
}

/** The name of the series, by that of a single date which is called after it. */
export const seriesOfSingleDate = (uid: string): string | undefined => SINGLE_DATE.exec(uid)?.[1];

export const ownUidOf = ({ uid }: Pick<CalendarEvent, "uid">): string => normalizeIcsText(uid).trim();

const normalizeForSourceUid = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, "-")
    .replace(/^-|-$/g, "");

const generateShortHash = (text: string, length = HASH_LENGTH): string =>
  createHash("sha256").update(text).digest("hex").slice(0, length);
