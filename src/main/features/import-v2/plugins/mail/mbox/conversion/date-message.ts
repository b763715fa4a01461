import type { MboxMessage } from "../reading/mbox-message.ts";
import { readTime } from "../reading/read-envelope-line.ts";

type DatedMessage = Pick<MboxMessage, "time" | "headers">;

/** Behind the time of day. JavaScript knows only those of America. */
const ZONE_NAME = /(?<=\d:\d\d) [a-z ]+/i;
const EUROPEAN_ZONES = new Map([
  ...["WEST", "MET", "MEZ", "CET"].map((name) => [name, "+0100"] as const),
  ...["MEST", "MESZ", "CEST", "MET DST", "EET"].map((name) => [name, "+0200"] as const),
  ["EEST", "+0300"],
]);

/** When a message was sent, by its header. Only where that says nothing that can be, when it was stored. */
export function dateMessage({ time, headers }: DatedMessage): string | null {
  const written = (headers.get("date") ?? []).map(readWrittenTime).filter((date) => date !== undefined);
  return (written.find(hasBeen) ?? time ?? written[0])?.toISOString() ?? null;
}

/** When a message was stored, in milliseconds since the epoch, which also stands for an unknown time. */
export function storedTimeOf({ time, headers }: DatedMessage): number {
  const written = headers.get("date")?.map(readTime).find(Boolean);
  return (time ?? written)?.getTime() ?? 0;
}

/** A zone that nobody knows counts as universal time, as the standard for mails has it. */
const readWrittenTime = (text: string): Date | undefined =>
  readTime(text) ??
  readTime(text.replace(ZONE_NAME, (name) => ` ${EUROPEAN_ZONES.get(name.trim().toUpperCase()) ?? ""} `));

/** Clocks of senders can be wrong by decades. */
const hasBeen = (date: Date): boolean => date.getTime() > 0 && date.getTime() <= Date.now();
