/*
 * Finds the range of creation and update times and counts notes per year of creation. `add` widens
 * one span for each kind of time, and `finish` writes their ends as ISO texts, leaving out those
 * never set. The helpers for missing fields and the length in days also serve the merging of
 * analyses.
 */
import type { EnexNote } from "../enex/enex-note.ts";
import { readEnexTime } from "../notes/read-enex-time.ts";
import { Tally } from "./counts.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

const DAY_MS = 86_400_000;

interface Span {
  earliest?: Date;
  latest?: Date;
  missing: number;
}

export function collectTemporal() {
  const created: Span = { missing: 0 };
  const updated: Span = { missing: 0 };
  const years = new Tally();
  return {
    add({ data }: EnexNote): void {
      const time = widen(created, data.created);
      // The year is that in UTC, so a note written around New Year may fall into another year than
      // on the local clock.
      if (time) years.add(String(time.getUTCFullYear()));
      widen(updated, data.updated);
    },
    finish(): EnexSourceAnalysis["temporal"] {
      const times = {
        earliestCreated: created.earliest?.toISOString(),
        latestCreated: created.latest?.toISOString(),
        earliestUpdated: updated.earliest?.toISOString(),
        latestUpdated: updated.latest?.toISOString(),
      };
      return {
        ...withoutMissing(times),
        ...withDateSpan(times),
        notesByYear: years.toRecord(),
        missingCreatedCount: created.missing,
        missingUpdatedCount: updated.missing,
      };
    },
  };
}

/**
 * Extends the span in place and returns the time, so that the caller need not read the text twice.
 * A text that yields no time counts as missing, just as an absent one does.
 */
function widen(span: Span, text: string | undefined): Date | undefined {
  const time = readEnexTime(text);
  if (!time) span.missing += 1;
  else {
    if (!span.earliest || time < span.earliest) span.earliest = time;
    if (!span.latest || time > span.latest) span.latest = time;
  }
  return time;
}

/** Whole days between two times. */
export function computeDateSpanDays(earliest?: string, latest?: string): number | undefined {
  if (earliest === undefined || latest === undefined) return undefined;
  // Rounds to the nearest day: 30 hours are 1.25 days and give 1, 36 hours are 1.5 and give 2.
  return Math.round((Date.parse(latest) - Date.parse(earliest)) / DAY_MS);
}

export function withDateSpan(times: {
  earliestCreated?: string | undefined;
  latestCreated?: string | undefined;
}) {
  // Measures creation times only. A span of 0 days is kept, since only `undefined` drops the
  // field.
  const dateSpanDays = computeDateSpanDays(times.earliestCreated, times.latestCreated);
  return { ...(dateSpanDays !== undefined && { dateSpanDays }) };
}

export function withoutMissing<Fields extends Readonly<Record<string, string | undefined>>>(fields: Fields) {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as { [Name in keyof Fields]?: string };
}
