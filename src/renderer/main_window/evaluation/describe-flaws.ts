import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { formatCount } from "../formats/numbers.ts";
import type { Finding } from "./describe-arrival.ts";

/** How a sentence goes on after its count: "picture is missing", "pictures are missing". */
type Endings = readonly [one: string, many: string];

/** Nothing where there are none. */
export const describeFlaw = (count: number | undefined, [one, many]: Endings): readonly Finding[] =>
  count ? [{ text: `${formatCount(count)} ${count === 1 ? one : many}.`, isFlaw: true }] : [];

/** What can go wrong with every import, whatever its source. */
export function describeCommonFlaws({ fidelity, resourceDiff }: EvaluationReport): readonly Finding[] {
  const { declared = 0, resolved = 0 } = fidelity?.resourceResolution ?? {};
  return [
    ...describeFlaw(declared - resolved, ["file could not be stored", "files could not be stored"]),
    ...describeFlaw(fidelity?.errorCount, [
      "error was met on the way. The logs say which",
      "errors were met on the way. The logs say which",
    ]),
    ...describeFlaw(resourceDiff?.lostLogicalCount, [
      "file of the import before is not in this one. It is kept with the earlier import",
      "files of the import before are not in this one. They are kept with the earlier import",
    ]),
  ];
}
