import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { type CalendarEvent, readDate, timeZoneOf } from "./calendar-records.ts";
import { HomeZone, zoneOfComputer } from "./home-zone.ts";
import { normalizeIcsText } from "./ics-text.ts";

const MINUTE_MS = 60_000;
const MAX_COMPARED = 50;
/** Fewer may have been put off by as many hours. */
const MIN_ALIKE = 3;

/**
 * Vaults of earlier versions don't tell where their calendars were read. It shows in the times of events whose calendar
 * names no zone. `events` are as they are read here. Nothing where they were read in the same zone, or too few tell it.
 */
export function findEarlierZone(
  events: readonly CalendarEvent[],
  knownBlocks: KnownBlocks,
): string | undefined {
  const starts = listStarts(knownBlocks);
  const compared = events.flatMap((event) => {
    const start = readDate(event.start);
    const time = starts.get(normalizeIcsText(event.summary));
    if (!start || event.start?.dateOnly || timeZoneOf(event) || time === undefined) return [];
    const shown = start.getTime() - start.getTimezoneOffset() * MINUTE_MS;
    return { time, offset: (shown - time) / MINUTE_MS };
  });
  const sample = compared.slice(0, MAX_COMPARED);
  const countAlike = (id: string): number => {
    const zone = new HomeZone(id);
    return sample.filter(({ time, offset }) => zone.offsetOf(time) === offset).length;
  };
  if (sample.length < MIN_ALIKE || countAlike(zoneOfComputer()) > sample.length / 2) return undefined;
  const counts = Intl.supportedValuesOf("timeZone").map((id) => ({ id, count: countAlike(id) }));
  const best = counts.reduce((one, other) => (other.count > one.count ? other : one));
  return best.count >= Math.max(MIN_ALIKE, sample.length / 2) ? best.id : undefined;
}

/** By the titles of the events. Nothing where several are called so. */
function listStarts(knownBlocks: KnownBlocks): ReadonlyMap<string, number | undefined> {
  const starts = new Map<string, number | undefined>();
  for (const calendar of knownBlocks.rootsFrom("")) {
    for (const { uid } of knownBlocks.childrenOf(calendar.uid)) {
      const { summary, start, datetype, timezone } = knownBlocks.metadataOf(uid)?.original ?? {};
      if (datetype !== "date-time" || timezone || typeof start !== "string") continue;
      const title = normalizeIcsText(summary);
      starts.set(title, starts.has(title) ? undefined : Date.parse(start));
    }
  }
  return starts;
}
