const ISO_TIME = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?)\s*(Z|[+-]\d{2}:?\d{2})?)?$/i;
/** As older exports write it: "June 13, 2020 10:33:00 AM". */
const WRITTEN_TIME = /^[a-z]{3,9}\.? \d{1,2}, \d{4}\b/i;

/** Without a time zone, it is UTC. */
export function parseReadwiseDate(text: string | null | undefined): Date | undefined {
  const written = text?.trim() ?? "";
  const [, day, time = "00:00", zone = "Z"] = ISO_TIME.exec(written) ?? [];
  const readable = WRITTEN_TIME.test(written) ? `${written} UTC` : `${day}T${time}${zone}`;
  const date = new Date(readable);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** The first that can be read. Without any it is the epoch: the time of the import would change with each one. */
export function firstValidDate(...texts: readonly (string | null | undefined)[]): Date {
  return findValidDate(...texts) ?? new Date(0);
}

export function findValidDate(...texts: readonly (string | null | undefined)[]): Date | undefined {
  for (const text of texts) {
    const date = parseReadwiseDate(text);
    if (date) return date;
  }
  return undefined;
}

export interface BlockDates {
  readonly ctime: Date;
  readonly mtime: Date;
}

/** From the earliest to the latest of them, if there are any. */
export function spanOf(dates: readonly BlockDates[]): BlockDates | undefined {
  if (dates.length === 0) return undefined;
  const ctime = dates.reduce((earliest, each) => Math.min(earliest, each.ctime.getTime()), Infinity);
  const mtime = dates.reduce((latest, each) => Math.max(latest, each.mtime.getTime()), -Infinity);
  return { ctime: new Date(ctime), mtime: new Date(mtime) };
}
