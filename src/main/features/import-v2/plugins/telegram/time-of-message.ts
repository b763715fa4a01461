import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { readTime, type TelegramMessage } from "./export-records.ts";

/**
 * Older exports don't tell in which zone their times are, and some messages have no time at all: the first import has
 * decided it.
 */
export function timeOfMessage(
  message: TelegramMessage,
  sourceUid: string,
  knownBlocks: KnownBlocks | undefined,
): Date | undefined {
  const time = readTime(message);
  if (time && message.date_unixtime != null) return time;
  const isKnown = knownBlocks?.metadataOf(sourceUid)?.original?.date === message.date;
  const known = isKnown ? knownBlocks?.find(sourceUid) : undefined;
  return known?.ctime ? new Date(known.ctime) : time;
}
