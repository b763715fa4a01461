import { createHash } from "node:crypto";
import { NumberedUids } from "../../shared/numbered-uids.ts";
import { type CalendarEvent, readDate } from "./calendar-records.ts";
import { normalizeIcsText } from "./ics-text.ts";

const HASH_LENGTH = 8;
const EVENT_HASH_LENGTH = 12;

/** The name under which the file is archived survives its copy, which the file's path doesn't. */
export const uidOfCalendar = (calendarName: string, archiveName: string): string =>
  `${normalizeForSourceUid(calendarName)}-${generateShortHash(archiveName)}`;

/** Names the events of one calendar. Several files may hold the same event. */
export class EventUids {
  readonly #calendarUid: string;
  readonly #isOnlyFile: boolean;
  readonly #numbered = new NumberedUids();

  constructor(calendarUid: string, isOnlyFile: boolean) {
    this.#calendarUid = calendarUid;
    this.#isOnlyFile = isOnlyFile;
  }

  buildEventSourceUid({ uid, summary, start, end }: CalendarEvent): string {
    const own = normalizeIcsText(uid).trim();
    if (own) return this.#isOnlyFile ? own : `${this.#calendarUid}::${own}`;
    const dates = [start, end].map((date) =>
      // A day begins at another time once the computer is in another time zone.
      date?.dateOnly ? date.toDateString() : (readDate(date)?.toISOString() ?? ""),
    );
    const hash = generateShortHash([normalizeIcsText(summary), ...dates].join("|"), EVENT_HASH_LENGTH);
    return this.#numbered.next(`${this.#calendarUid}::event-${hash}`).uid;
  }
}

const normalizeForSourceUid = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, "-")
    .replace(/^-|-$/g, "");

const generateShortHash = (text: string, length = HASH_LENGTH): string =>
  createHash("sha256").update(text).digest("hex").slice(0, length);
