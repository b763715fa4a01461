import { parseEnexTimestamp } from "../enex/parse-enex-timestamp.ts";

/** A time of the export; undefined when it has none there, or none that can be read. */
export function readEnexTime(text: string | undefined): Date | undefined {
  if (!text) return undefined;
  try {
    return parseEnexTimestamp(text.trim());
  } catch {
    return undefined;
  }
}
