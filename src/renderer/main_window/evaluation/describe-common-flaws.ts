/*
 * Gathers the flaws that don't depend on the kind of source, from the fidelity result and the
 * comparison of resources with the import before. Either can be absent.
 */
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { describeFlaw, type Finding } from "./finding.ts";

/** What can go wrong with every import, whatever its source. */
export function describeCommonFlaws({ fidelity, resourceDiff }: EvaluationReport): readonly Finding[] {
  // Without a fidelity result both are 0, and so is their difference. With 12 declared and 10
  // resolved, 2 files are told of.
  const { declared = 0, resolved = 0 } = fidelity?.resourceResolution ?? {};
  return [
    ...describeFlaw(declared - resolved, ["file could not be stored", "files could not be stored"]),
    ...describeFlaw(fidelity?.errorCount, ["error was met on the way", "errors were met on the way"]),
    ...describeFlaw(resourceDiff?.lostLogicalCount, [
      "file of the import before is not in this one. It is kept with the earlier import",
      "files of the import before are not in this one. They are kept with the earlier import",
    ]),
  ];
}
