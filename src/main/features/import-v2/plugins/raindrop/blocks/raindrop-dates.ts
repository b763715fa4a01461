import type { RaindropBookmark } from "./raindrop-bookmark.ts";

export interface BlockDates {
  readonly ctime: Date;
  readonly mtime: Date;
}

/** Other forms are read differently by each computer. */
const ISO_TIME = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)\s*(Z|[+-]\d{2}:?\d{2})?)?$/i;

/** Without a time zone, it is UTC. */
export function parseRaindropDate(text: string | null | undefined): Date | undefined {
  const [, day, time = "00:00", zone = "Z"] = ISO_TIME.exec(text?.trim() ?? "") ?? [];
  const date = new Date(`${day}T${time}${zone}`);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** When it was saved and last changed. Each stands in for the other. */
export function resolveBookmarkDates(
  { created, lastUpdate }: Pick<RaindropBookmark, "created" | "lastUpdate">,
  fallback: Date,
): BlockDates {
  const saved = parseRaindropDate(created);
  const updated = parseRaindropDate(lastUpdate);
  return { ctime: saved ?? updated ?? fallback, mtime: updated ?? saved ?? fallback };
}

export const earlierDate = (known: Date | undefined, other: Date): Date =>
  known && known <= other ? known : other;

export const laterDate = (known: Date | undefined, other: Date): Date =>
  known && known >= other ? known : other;
