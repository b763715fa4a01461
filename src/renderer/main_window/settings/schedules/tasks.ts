import { useQuery } from "@tanstack/react-query";
import { SchedulerEventType, SchedulerIpcChannel } from "../../../../../shared/channels/scheduler.ts";
import type { ScheduledTaskConfig } from "../../../../main/services/scheduler/scheduled-task-config.ts";
import type { TaskExecutionRecord } from "../../../../main/services/scheduler/scheduler-channel-config.ts";
import { ask } from "../../bridge/ask.ts";
import { bridge } from "../../bridge/bridge.ts";
import { queryClient } from "../../queries/query-client.ts";

export type Task = ScheduledTaskConfig;
export type TaskRun = TaskExecutionRecord;

const QUERY_KEY = ["schedules"];
/** Not all changes are told of. */
const ASKED_WHEN_SHOWN = { staleTime: 0 };
const SHOWN_RUNS = 50;

const { SERVICE_INITIALIZED: _, SERVICE_ERROR: __, ...TASK_EVENTS } = SchedulerEventType;

/** The main part says nothing of new times. */
export const refetchTasks = () => queryClient.invalidateQueries({ queryKey: QUERY_KEY });

/** Has the window know what becomes of scheduled tasks. */
export function followTasks(): void {
  for (const event of Object.values(TASK_EVENTS)) bridge.on(event, () => void refetchTasks());
}

interface TaskList {
  readonly tasks: readonly Task[];
  /** The ids of those that are due, and wait for the user to unlock their keys. */
  readonly awaitingKeys: readonly string[];
}

export const useTasks = () => useTaskList(({ tasks }) => tasks);

/** Those that are due, and wait for the user to unlock their keys. */
export function useLockedTasks({ enabled = true } = {}): readonly Task[] {
  const { data = [] } = useTaskList(
    ({ tasks, awaitingKeys }) => tasks.filter(({ id }) => awaitingKeys.includes(id)),
    enabled,
  );
  return data;
}

function useTaskList(select: (list: TaskList) => readonly Task[], enabled = true) {
  return useQuery({
    ...ASKED_WHEN_SHOWN,
    queryKey: [...QUERY_KEY, "tasks"],
    queryFn: () => ask(SchedulerIpcChannel.GET_ALL_TASKS),
    select,
    enabled,
  });
}

/** The latest runs, newest first. */
export const useTaskRuns = (taskId: string) =>
  useQuery({
    ...ASKED_WHEN_SHOWN,
    queryKey: [...QUERY_KEY, "runs", taskId],
    queryFn: async () => {
      return (await ask(SchedulerIpcChannel.GET_TASK_HISTORY, { taskId, limit: SHOWN_RUNS })).history;
    },
  });
