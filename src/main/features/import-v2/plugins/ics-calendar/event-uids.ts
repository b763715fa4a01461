import { createHash } from "node:crypto";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";

const HASH_LENGTH = 8;
const EVENT_HASH_LENGTH = 12;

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

  constructor(options: EventUidsOptions) {
    this.#options = options;
  }

  buildEventSourceUid(event: CalendarEvent): string {
    const { calendarUid, namedAs } = this.#options;
    const own = ownUidOf(event);
    if (own) return this.#isAloneWith(own) ? own : `${calendarUid}::${own}`;
    const { summary, start, end } = namedAs.get(event) ?? event;
    const dates = [start, end].map((date) =>
      // A day begins at another time once the computer is in another time zone.
      date?.dateOnly ? date.toDateString() : (readDate(date)?.toISOString() ?? ""),
    );
    const hash = generateShortHash([normalizeIcsText(summary), ...dates].join("|"), EVENT_HASH_LENGTH);
    return this.#numbered.next(`${calendarUid}::event-${hash}`).uid;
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

export const ownUidOf = ({ uid }: Pick<CalendarEvent, "uid">): string => normalizeIcsText(uid).trim();

const normalizeForSourceUid = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, "-")
    .replace(/^-|-$/g, "");

const generateShortHash = (text: string, length = HASH_LENGTH): string =>
  createHash("sha256").update(text).digest("hex").slice(0, length);
