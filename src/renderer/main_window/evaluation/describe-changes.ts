/*
 * Puts the counts of added, changed and removed entries into at most two findings. New and changed
 * ones share a sentence that is no flaw, while removed ones go through describeFlaw.
 */
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { describeFlaw, type Finding, type Forms, formFor } from "./finding.ts";

/** How an update differs from what the source held before: "2 conversations are new, 1 has changed." */
export function describeChanges(
  { entries, importType }: EvaluationReport,
  [one, many]: Forms,
): readonly Finding[] {
  // In a first import everything is new, which is not worth telling.
  if (!entries || importType !== "update") return [];
  const changes = [
    { count: entries.added, forms: ["is new", "are new"] as const },
    { count: entries.changed, forms: ["has changed", "have changed"] as const },
  ].filter(({ count }) => count > 0);
  // The index is that after filtering, so the noun goes with the first count that is not 0: with 0
  // added and 3 changed it is "3 chats have changed."
  const parts = changes.map(({ count, forms }, index) => {
    const counted = index === 0 ? countOf(count, one, many) : formatCount(count);
    return `${counted} ${formFor(count, forms)}`;
  });
  return [
    ...(parts.length > 0 ? [{ text: `${parts.join(", ")}.`, isFlaw: false }] : []),
    ...describeFlaw(entries.removed, [
      `earlier ${one} is not in this export, and has been removed`,
      `earlier ${many} are not in this export, and have been removed`,
    ]),
  ];
}
