import { countOf, formatCount } from "../formats/numbers.ts";
import type { Finding, Forms } from "./finding.ts";

/**
 * Whether all came that the source held: "All 93 conversations arrived." Either number may be unknown, and then nothing
 * is claimed that it would have to prove.
 */
export function describeArrival(
  found: number | undefined,
  arrived: number | undefined,
  [one, many]: Forms,
): Finding {
  const fine = (text: string) => ({ text, isFlaw: false });
  if (found === undefined) return fine(`${countOf(arrived ?? 0, one, many)} arrived.`);
  if (found === 0) return fine(`The source held no ${many}.`);
  if (arrived === undefined) return fine(`${countOf(found, one, many)} were found in the source.`);
  if (arrived < found) {
    return { text: `${formatCount(arrived)} of ${countOf(found, one, many)} arrived.`, isFlaw: true };
  }
  return fine(found === 1 ? `The ${one} arrived.` : `All ${countOf(found, one, many)} arrived.`);
}
