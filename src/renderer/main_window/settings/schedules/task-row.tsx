import { useMutation } from "@tanstack/react-query";
import { CalendarClock, Ellipsis, History, Pause, Play } from "lucide-react";
import { useState } from "react";
import { SchedulerIpcChannel } from "../../../../../shared/channels/scheduler.ts";
import { askToDo } from "../../bridge/ask.ts";
import { formatAgo, formatMoment } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { Badge } from "../../primitives/badge.tsx";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Menu } from "../../primitives/menu.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { SettingRow } from "../setting-list.tsx";
import { RunsDialog } from "./runs-dialog.tsx";
import { describeSchedule } from "./schedule.ts";
import { ScheduleDialog } from "./schedule-dialog.tsx";
import { nextRunOf, type Task, useTaskRuns } from "./tasks.ts";

export function TaskRow({ task }: { task: Task }) {
  const { id: taskId, name, enabled, cronExpression } = task;
  const [dialog, setDialog] = useState<"time" | "runs" | null>(null);
  const [lastRun] = useTaskRuns(taskId).data ?? [];
  const nextRun = nextRunOf(task);
  const run = useMutation({
    mutationFn: () => askToDo(SchedulerIpcChannel.TRIGGER_TASK_NOW, { taskId }),
    onError: (error) => notify("error", `“${name}” could not be started. ${explainBriefly(error)}`),
  });
  const change = useMutation({
    mutationFn: (channel: string) => askToDo(channel, { taskId }),
    onError: (error) => notify("error", `“${name}” could not be changed. ${explainBriefly(error)}`),
  });
  const { ENABLE_TASK, DISABLE_TASK } = SchedulerIpcChannel;
  return (
    <div>
      <SettingRow
        label={
          <span className="flex items-center gap-2">
            {name}
            {!enabled && <Badge>Paused</Badge>}
            {lastRun?.success === false && <Badge tone="danger">Failed</Badge>}
          </span>
        }
        hint={
          <>
            {describeSchedule(cronExpression)}
            {nextRun && `, next on ${formatMoment(nextRun)}`}.{" "}
            {lastRun ? `Last run ${formatAgo(lastRun.executedAt)}.` : "It has not run yet."}
          </>
        }
      >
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
              { label: "Show earlier runs", icon: History, onSelect: () => setDialog("runs") },
            ],
          ]}
        >
          <IconButton icon={Ellipsis} label={`More about ${name}`} />
        </Menu>
      </SettingRow>
      {dialog === "time" && <ScheduleDialog task={task} onClose={() => setDialog(null)} />}
      {dialog === "runs" && <RunsDialog task={task} onClose={() => setDialog(null)} />}
    </div>
  );
}
