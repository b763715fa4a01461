/*
 * Lists the runs of one task in a dialog. Opening it queries the history by the task's id, and
 * each row pairs an icon, chosen by how nameEnd judges the run, with the moment, the duration and
 * any explained error. Until runs arrive, either placeholder lines or the problem with a retry
 * stand in their place.
 */
import { CircleAlert, CircleCheck } from "lucide-react";
import { INTERRUPTED_RUN } from "../../../../../shared/scheduler/interrupted-run.ts";
import { formatDuration, formatMoment } from "../../formats/times.ts";
import { Dialog } from "../../primitives/dialog.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { explainRun, nameEnd } from "./explain-run.ts";
import { type Task, useTaskRuns } from "./tasks.ts";

interface RunsDialogProps {
  readonly task: Task;
  /** What it is called. */
  readonly name: string;
  readonly onClose: () => void;
}

/**
 * The duration is left out where the error equals INTERRUPTED_RUN; other failed runs show both
 * their duration and their reason.
 */
export function RunsDialog({ task, name, onClose }: RunsDialogProps) {
  // Runs that have been loaded stay on screen when a later refetch fails, because the problem is
  // shown only while there are none.
  const { data: runs, error, refetch } = useTaskRuns(task.id);
  return (
    <Dialog title={`Runs of ${name}`} onClose={onClose}>
      <div className="pb-5">
        {error && !runs && <Problem what="The runs could not be listed." error={error} onRetry={refetch} />}
        {!runs && !error && <SkeletonLines />}
        {runs?.length === 0 && <p className="text-text-secondary">It has not run yet.</p>}
        <ol className="divide-y divide-border-subtle">
          {runs?.map(({ executedAt, durationMs, success, error: reason }) => (
            <li key={Number(executedAt)} className="flex items-start gap-2.5 py-2.5">
              {nameEnd({ success, error: reason }) === "Done" ? (
                <CircleCheck aria-label="Done" className="mt-0.5 size-4 shrink-0 text-accent-success" />
              ) : (
                <CircleAlert
                  aria-label={nameEnd({ success, error: reason })}
                  className="mt-0.5 size-4 shrink-0 text-error-foreground"
                />
              )}
              <div className="min-w-0">
                {formatMoment(executedAt)}
                {reason !== INTERRUPTED_RUN && `, ${formatDuration(durationMs)}`}
                {reason && <p className="break-words text-text-secondary">{explainRun(reason)}</p>}
              </div>
            </li>
          ))}
        </ol>
      </div>
    </Dialog>
  );
}
