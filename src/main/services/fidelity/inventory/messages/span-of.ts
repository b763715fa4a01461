import type { SourceTimestamps } from "../source-inventory.ts";

/** From the earliest to the latest of any number of times. */
export function spanOf([first, ...others]: readonly number[]): SourceTimestamps {
  if (first === undefined) return {};
  return {
    created: others.reduce((earliest, time) => Math.min(earliest, time), first),
    modified: others.reduce((latest, time) => Math.max(latest, time), first),
  };
}
