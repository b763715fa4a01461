import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { countOf, formatCount } from "../formats/numbers.ts";

/** "conversation", "conversations". */
export type Names = readonly [one: string, many: string];

export interface Finding {
  readonly text: string;
  /** Something is missing or damaged. */
  readonly isFlaw: boolean;
}

/**
 * Whether all came that the source held: "All 93 conversations arrived." Either number may be unknown, and then nothing
 * is claimed that it would have to prove.
 */
export function describeArrival(
  found: number | undefined,
  arrived: number | undefined,
  [one, many]: Names,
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

/** How an update differs from what the source held before: "2 conversations are new, 1 has changed." */
export function describeChanges(
  { activity, importType }: EvaluationReport,
  [one, many]: Names,
): readonly Finding[] {
  if (!activity || importType === "import") return [];
  const changes = (
    [
      [activity.rootBlocksAdded, "is new", "are new"],
      [activity.rootBlocksModified, "has changed", "have changed"],
      [activity.rootBlocksDeleted, "is no longer there", "are no longer there"],
    ] as const
  ).filter(([count]) => count > 0);
  if (changes.length === 0) return [];
  const parts = changes.map(([count, ofOne, ofMany], index) => {
    const counted = index === 0 ? countOf(count, one, many) : formatCount(count);
    return `${counted} ${count === 1 ? ofOne : ofMany}`;
  });
  return [{ text: `${parts.join(", ")}.`, isFlaw: false }];
}
