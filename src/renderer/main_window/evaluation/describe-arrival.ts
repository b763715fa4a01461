import { countOf, formatCount } from "../formats/numbers.ts";
import type { Finding, Forms } from "./finding.ts";

interface Arrival {
  /** How many entries the source held, if its importer has counted them. */
  readonly found?: number | undefined;
  /** How many of them are in the vault, if they can be told from other blocks. */
  readonly arrived?: number | undefined;
  /** How many blocks were left out since the source held them more than once. */
  readonly copies?: number | undefined;
}

/** Whether all came that the source held: "All 93 conversations arrived." Nothing is claimed that isn't known. */
export function describeArrival({ found, arrived, copies = 0 }: Arrival, [one, many]: Forms): Finding {
  const fine = (text: string) => ({ text, isFlaw: false });
  const missing = (text: string) => ({ text, isFlaw: true });
  if (found === undefined) return fine(`${countOf(arrived ?? 0, one, many)} arrived.`);
  if (found === 0) return fine(`The source held no ${many}.`);
  if (arrived === undefined) {
    return fine(`${countOf(found, one, many)} ${found === 1 ? "was" : "were"} found in the source.`);
  }
  if (arrived >= found)
    return fine(found === 1 ? `The ${one} arrived.` : `All ${countOf(found, one, many)} arrived.`);
  if (found - arrived <= copies) {
    return fine(`${countOf(arrived, one, many)} arrived. What the source held more than once is kept once.`);
  }
  if (arrived > 0) return missing(`${formatCount(arrived)} of ${countOf(found, one, many)} arrived.`);
  return missing(
    found === 1 ? `The ${one} did not arrive.` : `None of the ${countOf(found, one, many)} arrived.`,
  );
}
