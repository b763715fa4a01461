import { kindOf } from "../sources/datasource-kinds.ts";
import { describeArrival } from "./describe-arrival.ts";
import { describeChanges } from "./describe-changes.ts";
import { describeCommonFlaws } from "./describe-common-flaws.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { Findings } from "./findings.tsx";

/** What can be said of every import, for the sources of which nothing more is known. */
export function GeneralEvalWidgets() {
  const { report } = useEvaluation();
  const arrival = describeArrival(undefined, report.contentProfile?.totalBlocks, ["block", "blocks"]);
  const changes = describeChanges(report, kindOf(report.datasourceName).entry);
  return <Findings findings={[arrival, ...changes, ...describeCommonFlaws(report)]} />;
}
