/*
 * Renders one scheduled task with its rhythm, state and last run, and offers what can be done with
 * it. The task comes from the parent, while runs and locked tasks are queried here. Running,
 * pausing and continuing go through mutations that report a failure as a notification; changing
 * the time and ending the schedule happen in dialogs, which take their own failure texts. Changes
 * are sent to the scheduler and not written into the task, so the row shows them once the task
 * list has been fetched again.
 */
import { useMutation } from "@tanstack/react-query";
import { CalendarClock, CalendarX, Download, Ellipsis, History, Pause, Play } from "lucide-react";
import { type ReactNode, useState } from "react";
import { SchedulerIpcChannel } from "../../../../../shared/channels/scheduler.ts";
import { ask } from "../../bridge/ask.ts";
import { formatAgo, formatMoment } from "../../formats/times.ts";
import { updateByHand } from "../../imports/import-runs.ts";
import { notify } from "../../notifications/notify.ts";
import { Badge } from "../../primitives/badge.tsx";
import { Button } from "../../primitives/button.tsx";
import { ConfirmDialog } from "../../primitives/confirm-dialog.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu } from "../../primitives/menu.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { goTo } from "../../routing/route.ts";
import { SettingRow } from "../setting-list.tsx";
import { KEYS_ARE_LOCKED } from "../tokens/keys-are-locked.ts";
import { UnlockButton } from "../tokens/unlock-button.tsx";
import { requireSecrets } from "../tokens/unlock-secrets.ts";
import { explainRun, nameEnd } from "./explain-run.ts";
import { nextRunOf } from "./next-run-of.ts";
import { RunsDialog } from "./runs-dialog.tsx";
import { describeSchedule } from "./schedule.ts";
import { presentTime, ScheduleDialog } from "./schedule-dialog.tsx";
import { datastoreGuidOf, isExport, isFetched, isImport, lastImportIdOf } from "./scheduled-source.ts";
import { refetchTasks, type Task, useLockedTasks, useTaskRuns } from "./tasks.ts";

interface TaskRowProps {
  readonly task: Task;
  /** What it is called. */
  readonly name: string;
  /** In place of when it runs, which then stands below. */
  readonly label?: ReactNode;
}

/**
 * The channels that need nothing but the task's id, so one mutation can serve them. A new time
 * needs more and is sent from its dialog.
 */
type TaskChange = (typeof SchedulerIpcChannel)["ENABLE_TASK" | "DISABLE_TASK" | "UNREGISTER_TASK"];

/** When a task runs, how it went last, and what can be done about it. */
export function TaskRow({ task, name, label }: TaskRowProps) {
  const { id: taskId, enabled, cronExpression, timezone } = task;
  // One state for all three dialogs, so no two of them can be open together.
  const [dialog, setDialog] = useState<"time" | "runs" | "end" | null>(null);
  const close = () => setDialog(null);
  // Runs come newest first, so the first is the last one that took place. It is undefined while
  // they load and for a task without runs.
  const [lastRun] = useTaskRuns(taskId).data ?? [];
  // Null for a paused task, for which the hint then leaves out "Next on".
  const nextRun = nextRunOf(task);
  // True while the task is due but waits for keys. The row then shows a badge, the explanation and
  // a button to unlock them.
  const isLocked = useLockedTasks().some(({ id }) => id === taskId);
  const lastImportId = lastImportIdOf(task);
  const run = useMutation({
    // Resolves to what updateByHand gives; any rejection on the way, also one from unlocking, ends
    // in the notification below.
    mutationFn: async () => {
      // Has to come before the trigger: if the secrets are not made available and this rejects,
      // the task is not started. Tasks that are not fetched from a remote service skip it.
      if (isFetched(task)) await requireSecrets();
      // The guid is undefined for tasks that are not imports. The trigger is passed as a function,
      // so it is updateByHand that calls it, not this line.
      return updateByHand(datastoreGuidOf(task), () => ask(SchedulerIpcChannel.TRIGGER_TASK_NOW, { taskId }));
    },
    onError: (error) => notify("error", `${name} could not be started. ${explainBriefly(error)}`),
  });
  // Has no refetch of its own, unlike a change of time: the list is renewed by the scheduler
  // events that followTasks listens to.
  const change = useMutation({
    mutationFn: (channel: TaskChange) => ask(channel, { taskId }),
    onError: (error) => notify("error", `${name} could not be changed. ${explainBriefly(error)}`),
  });
  const { ENABLE_TASK, DISABLE_TASK, UNREGISTER_TASK, UPDATE_SCHEDULE } = SchedulerIpcChannel;
  // Serves as the label where none is given; otherwise it opens the hint, as in "Every day at 3:30
  // AM. Next on …".
  const rhythm = describeSchedule(cronExpression, timezone);
  return (
    <div>
      <SettingRow
        label={
          <span className="flex flex-wrap items-center gap-2">
            {label ?? rhythm}
            {!enabled && <Badge>Paused</Badge>}
            {isLocked && <Badge tone="warning">Needs you</Badge>}
            {lastRun && nameEnd(lastRun) !== "Done" && (
              <Badge tone={nameEnd(lastRun) === "Failed" ? "danger" : "warning"}>{nameEnd(lastRun)}</Badge>
            )}
          </span>
        }
        hint={
          <>
            {label && `${rhythm}. `}
            {nextRun && `Next on ${formatMoment(nextRun)}. `}
            {lastRun ? `Last run ${formatAgo(lastRun.executedAt)}.` : "It has not run yet."}
            {lastRun?.error && ` ${explainRun(lastRun.error)}`}
            {isLocked && ` ${KEYS_ARE_LOCKED}`}
          </>
        }
      >
        {isLocked && <UnlockButton />}
        <Button busy={run.isPending} aria-label={`Run ${name} now`} onClick={() => run.mutate()}>
          Run now
        </Button>
        <Menu
          groups={[
            [
              enabled
                ? { label: "Pause", icon: Pause, onSelect: () => change.mutate(DISABLE_TASK) }
                : { label: "Continue", icon: Play, onSelect: () => change.mutate(ENABLE_TASK) },
              { label: "Change time", icon: CalendarClock, onSelect: () => setDialog("time") },
            ],
            [
              ...(lastImportId
                ? [
                    {
                      label: "Show what came last",
                      icon: Download,
                      // Encoded so that an id containing a slash or a question mark stays one
                      // segment of the path.
                      onSelect: () => goTo(`/imports/${encodeURIComponent(lastImportId)}`),
                    },
                  ]
                : []),
              { label: "Show earlier runs", icon: History, onSelect: () => setDialog("runs") },
            ],
            // What Kestrune does for itself would come back with its next start.
            isImport(task) || isExport(task)
              ? [{ label: "End", icon: CalendarX, danger: true, onSelect: () => setDialog("end") }]
              : [],
          ]}
        >
          <IconButton icon={Ellipsis} label={`More about ${name}`} />
        </Menu>
      </SettingRow>
      {dialog === "time" && (
        <ScheduleDialog
          title={`When should ${name} run?`}
          submitLabel="Change time"
          failure="The time could not be changed."
          cronExpression={cronExpression}
          {...(isExport(task) && { time: presentTime() })}
          onSave={async (changed) => {
            // The dialog asks for no time zone, so what is chosen there counts as local time, also
            // for a task that had a zone of its own until now.
            await ask(UPDATE_SCHEDULE, { taskId, cronExpression: changed, timezone: "local" });
            // Needed because no event tells of new times; without it the row would go on showing
            // the old rhythm. It is awaited so that the dialog closes only after the list has been
            // renewed.
            await refetchTasks();
          }}
          onClose={close}
        />
      )}
      {dialog === "runs" && <RunsDialog task={task} name={name} onClose={close} />}
      {dialog === "end" && (
        <ConfirmDialog
          title={`End the ${name.charAt(0).toLowerCase()}${name.slice(1)}?`}
          consequence={
            isExport(task)
              ? "The files that it has written stay. No more are written by itself, until you set that up again."
              : "What has been imported stays. It is no longer brought up to date by itself, until you set that up again."
          }
          confirmLabel="End schedule"
          failure="The schedule could not be ended."
          onConfirm={() => ask(UNREGISTER_TASK, { taskId })}
          onClose={close}
        />
      )}
    </div>
  );
}
