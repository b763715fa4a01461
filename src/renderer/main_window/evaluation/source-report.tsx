import type { ReactNode } from "react";
import { countOf } from "../formats/numbers.ts";
import { formatDay } from "../formats/times.ts";
import { openLogFolder } from "../notifications/open-log-folder.ts";
import { kindOf } from "../sources/datasource-kinds.ts";
import { describeArrival } from "./describe-arrival.ts";
import { describeChanges } from "./describe-changes.ts";
import { describeCommonFlaws } from "./describe-common-flaws.ts";
import { describeImporterWarnings } from "./describe-importer-warnings.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { describeFlaw } from "./finding.ts";
import { Findings } from "./findings.tsx";
import { ImportQuality } from "./import-quality.tsx";
import { InTheSource, type InTheSourceProps } from "./in-the-source.tsx";
import { OverTime } from "./over-time.tsx";
import { sumAt } from "./source-analysis.ts";

interface SourceReportProps extends InTheSourceProps {
  /** What one and several are called, if not as everywhere else. */
  readonly entries?: readonly [one: string, many: string];
  /** Where the importer says how many entries there were. This path and those below lead into what it found. */
  readonly total?: string | readonly string[];
  /** Where it says how many of them came before. The vault keeps one of each. */
  readonly copies?: string | readonly string[];
  /** Where it says how many more it could not read at all. */
  readonly unread?: string;
  /** Where the report says how many blocks came of them, if each became one. These paths lead into `contentProfile`. */
  readonly arrived?: string | readonly string[];
  /** What is missing or damaged: where the count lies, and how the sentence goes on after it. */
  readonly flaws?: readonly (readonly [path: string, one: string, many: string])[];
  /** Where the first and the last time lie. */
  readonly span?: readonly [from: string, to: string];
  /** What grew over time, and where its counts by month or year lie. */
  readonly growth?: readonly [label: string, counts: string];
  /** What can be done about the flaws. */
  readonly children?: ReactNode;
}

/** Whether all arrived, from which time it is and what it lacks; then what else the source held. */
export function SourceReport({
  entries: ownEntries,
  total = [],
  copies = [],
  unread = "",
  arrived = [],
  flaws = [],
  span = ["", ""],
  growth,
  children,
  ...details
}: SourceReportProps) {
  const { report, found } = useEvaluation();
  const { contentProfile: content, fidelity, datasourceName } = report;
  const entries = ownEntries ?? kindOf(datasourceName).entry;
  const readable = found.sum([total].flat());
  const arrival = {
    found: readable === undefined ? undefined : readable + (found.count(unread) ?? 0),
    arrived: sumAt(content, [arrived].flat()),
    copies: found.sum([copies].flat()) ?? fidelity?.duplicateResolution.resolved,
  };
  const isUncounted = arrival.found === undefined && !arrival.arrived;
  const added = report.importType === "import" ? report.entries?.added : undefined;
  const whetherAllArrived = isUncounted
    ? added
      ? { text: `${countOf(added, ...entries)} arrived.`, isFlaw: false }
      : undefined
    : describeArrival(arrival, entries);
  const [from, to] = span.map((path) => found.time(path));
  return (
    <div className="flex flex-col gap-9">
      <div className="flex flex-col gap-2.5">
        <Findings
          findings={[
            ...(whetherAllArrived ? [whetherAllArrived] : []),
            ...describeChanges(report, entries),
            ...describeCommonFlaws(report),
            ...flaws.flatMap(([path, ...endings]) => describeFlaw(found.count(path), endings)),
            ...describeImporterWarnings(report),
          ]}
          note={from !== undefined && to !== undefined && describeSpan(formatDay(from), formatDay(to))}
        >
          {children}
          {(whetherAllArrived?.isFlaw || Boolean(fidelity?.errorCount)) && (
            <p>
              The logs say what went wrong.{" "}
              <button
                type="button"
                className="rounded text-text-link underline underline-offset-2"
                onClick={openLogFolder}
              >
                Open the log files
              </button>
            </p>
          )}
        </Findings>
        <ImportQuality alreadyTold={isUncounted ? undefined : entries[1]} />
      </div>
      {growth && <OverTime label={growth[0]} counts={growth[1]} />}
      <InTheSource {...details} />
    </div>
  );
}

const describeSpan = (from: string, to: string): string =>
  from === to ? `From ${from}` : `From ${from} to ${to}`;
