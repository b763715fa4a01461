/*
 * Shows a single link to the list of tasks while a job runs or something needs the user. A running
 * job goes before a waiting one, and a locked update is named only if there is neither. With none
 * of them nothing is rendered.
 */
import { CircleAlert } from "lucide-react";
import { formatShare } from "../../formats/numbers.ts";
import { useCoverage } from "../../meaning/use-coverage.ts";
import { Spinner } from "../../primitives/spinner.tsx";
import { hrefTo } from "../../routing/route.ts";
import { useLockedTasks } from "../../settings/schedules/tasks.ts";
import { describeJob, JOB_KINDS } from "./describe-job.ts";
import { shareDone } from "./job.ts";
import { useIsStartOver, useQuietJobs } from "./use-quiet-jobs.ts";

/** What is being worked on, or waits for the user. Nothing else is worth a word in the status bar. */
export function JobIndicator() {
  const active = useQuietJobs();
  const { data: coverage } = useCoverage({ enabled: active.length > 0 });
  const running = active.find(({ status }) => status === "running");
  // A job that can simply be resumed, or has no remedy because it waits for its turn, doesn't call
  // for the user.
  const waiting = active.find((job) => {
    const { remedy } = describeJob(job, coverage);
    return remedy !== undefined && remedy !== "resume";
  });
  const isUpdateLocked = useLockedTasks({ enabled: useIsStartOver() }).length > 0;
  const job = running ?? waiting;
  if (!job && !isUpdateLocked) return null;
  // Undefined without a running job as well as for an unknown share, so one check below covers
  // both.
  const share = running && shareDone(running);
  // The share is rounded down as in describeJob, so both give the same percentage for a job.
  return (
    <a
      href={hrefTo("/activity", { show: "tasks" })}
      className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 tabular-nums hover:bg-surface-3 hover:text-text-primary"
    >
      {running ? (
        <Spinner className="size-3!" />
      ) : (
        <CircleAlert aria-hidden className="size-3.5 shrink-0 text-accent-warning" />
      )}
      <span className="truncate">
        {job ? JOB_KINDS[job.augmentationType].name : "An update"}
        {!running && " needs you"}
      </span>
      {share !== undefined && <span>{formatShare(Math.floor(share * 100) / 100)}</span>}
    </a>
  );
}
