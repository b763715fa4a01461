import type { ReactNode } from "react";
import { formatDay } from "../formats/times.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { describeArrival } from "./describe-arrival.ts";
import { describeChanges } from "./describe-changes.ts";
import { describeCommonFlaws } from "./describe-common-flaws.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { describeFlaw } from "./finding.ts";
import { Findings } from "./findings.tsx";
import { InTheSource, type InTheSourceProps } from "./in-the-source.tsx";
import { OverTime } from "./over-time.tsx";

interface SourceReportProps extends InTheSourceProps {
  /** Where the importer says how many entries there were. All paths lead into what it found in the source. */
  readonly total: string;
  /** The kind of the blocks that come of them, where each of these is one of them. */
  readonly arriveAs?: string;
  /** What is missing or damaged: where the count lies, and how the sentence goes on after it. */
  readonly flaws: readonly (readonly [path: string, one: string, many: string])[];
  /** Where the first and the last time lie. */
  readonly span?: readonly [from: string, to: string];
  /** What grew over time, and where its counts by month or year lie. */
  readonly growth?: readonly [label: string, counts: string];
  /** What can be done about the flaws. */
  readonly children?: ReactNode;
}

/** Whether all arrived, from which time it is and what it lacks; then what else the source held. */
export function SourceReport({
  total,
  arriveAs = "",
  flaws,
  span = ["", ""],
  growth,
  children,
  ...details
}: SourceReportProps) {
  const { report, found } = useEvaluation();
  const entries = kindOf(report.datasourceName).entry;
  const arrived = report.contentProfile?.blocksByEntityType[arriveAs];
  const [from, to] = span.map((path) => found.time(path));
  return (
    <div className="flex flex-col gap-9">
      <Findings
        findings={[
          describeArrival(found.count(total), arrived, entries),
          ...describeChanges(report, entries),
          ...flaws.flatMap(([path, ...endings]) => describeFlaw(found.count(path), endings)),
          ...describeCommonFlaws(report),
        ]}
        note={from !== undefined && to !== undefined && `From ${formatDay(from)} to ${formatDay(to)}`}
      >
        {children}
      </Findings>
      {growth && <OverTime label={growth[0]} counts={growth[1]} />}
      <InTheSource {...details} />
    </div>
  );
}
