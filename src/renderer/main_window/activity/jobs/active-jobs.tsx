/*
 * Gathers what is in progress from seven lists and shows it as rows in one section. Each list
 * holds just what is under way, or in the case of updates what is locked, and the section is left
 * out while all of them are empty. Data that has not loaded counts as empty, so rows appear as
 * their queries answer.
 */
import { useStore } from "../../bridge/store.ts";
import { ExportRow } from "../../exports/export-row.tsx";
import { exportRuns } from "../../exports/export-runs.ts";
import { ActiveImports } from "../../imports/active-imports.tsx";
import { SearchRow } from "../../imports/found-sources/search-row.tsx";
import { useLatestScan } from "../../imports/found-sources/use-scan.ts";
import { runStore } from "../../imports/import-runs.ts";
import { listActive } from "../../imports/list-runs.ts";
import { useCoverage } from "../../meaning/use-coverage.ts";
import { PackageRow } from "../../packages/package-row.tsx";
import { isAtWork, usePackages } from "../../packages/packages.ts";
import { useDatastores } from "../../queries/datastores.ts";
import { useLockedTasks } from "../../settings/schedules/tasks.ts";
import { useTaskNames } from "../../settings/schedules/use-task-names.ts";
import { isUnderWay } from "./describe-text-job.ts";
import { isActiveJob } from "./job.ts";
import { JobRow } from "./job-row.tsx";
import { LockedUpdate } from "./locked-update.tsx";
import { TextJobRow, useTextJobs } from "./text-jobs.tsx";
import { useJobs } from "./use-jobs.ts";

/** All that is being worked on: imports, then what follows from them. Nothing while nothing is. */
export function ActiveJobs() {
  const { data: jobs = [] } = useJobs();
  const { data: datastores = [] } = useDatastores();
  // toReversed returns a new array, so the jobs held by the query keep their order while the rows
  // run from last to first.
  const active = jobs.filter(isActiveJob).toReversed();
  // Asked for only while there are jobs, as their rows alone use it. The hook itself is called in
  // each render, as React requires.
  const { data: coverage } = useCoverage({ enabled: active.length > 0, isFollowed: true });
  const imports = listActive(useStore(runStore));
  const exports = useStore(exportRuns).filter(({ state }) => state === "running");
  const packages = (usePackages().data ?? []).filter(isAtWork);
  const textJobs = (useTextJobs().data ?? []).filter(isUnderWay);
  const { data: scan } = useLatestScan();
  // There is one latest scan at most. As a list of one or none it can be counted and rendered like
  // the others.
  const scans = scan?.status === "scanning" ? [scan] : [];
  const updates = useLockedTasks();
  const taskNames = useTaskNames();
  // Stands after all hooks, since returning earlier would change how many are called between
  // renders. A kind of row added below must be counted here too, or it would not appear when it is
  // the only one.
  if ([active, imports, exports, packages, textJobs, scans, updates].every(({ length }) => length === 0))
    return null;
  // Rows are grouped by kind, not sorted by time. A locked update falls back to the task's own
  // name if the map has none, and a job whose guid matches no loaded source gets undefined as its
  // source.
  return (
    <section
      aria-label="In progress"
      className="max-h-1/2 shrink-0 overflow-y-auto border-b border-border-subtle px-5 pt-4 pb-3"
    >
      <h2 className="font-semibold">In progress</h2>
      <ul className="-mx-2 max-w-4xl">
        <ActiveImports active={imports} className="px-2 py-2" />
        {scans.map((each) => (
          <SearchRow key={each.scanId} scan={each} />
        ))}
        {exports.map((run) => (
          <ExportRow key={run.id} run={run} className="px-2 py-2" />
        ))}
        {packages.map((summary) => (
          <PackageRow key={summary.jobId} summary={summary} />
        ))}
        {textJobs.map((job) => (
          <TextJobRow key={job.jobId} job={job} />
        ))}
        {updates.map((task) => (
          <LockedUpdate key={task.id} name={taskNames.get(task.id) ?? task.name} />
        ))}
        {active.map((job) => (
          <JobRow
            key={job.jobId}
            job={job}
            source={datastores.find(({ guid }) => guid === job.datastoreGuid)}
            coverage={coverage}
          />
        ))}
      </ul>
    </section>
  );
}
