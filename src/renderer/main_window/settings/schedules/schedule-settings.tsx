/*
 * Shows the scheduled tasks as a settings page, in up to two groups: those set up for sources or
 * exports, and the app's own upkeep. The task list is queried, stripped of tasks that canRun
 * rejects, then split by isUpkeep. Each group looks up names and sources itself and leaves the
 * rest to one TaskRow per task.
 */
import { CalendarClock } from "lucide-react";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useDatastores } from "../../queries/datastores.ts";
import { placeOfAbout } from "../../reading/place-of-block.ts";
import { isSchedulingPossible } from "../../sources/scheduling.ts";
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { canRun, datastoreGuidOf, isUpkeep } from "./scheduled-source.ts";
import { TaskRow } from "./task-row.tsx";
import { type Task, useTasks } from "./tasks.ts";
import { useTaskNames } from "./use-task-names.ts";

export function ScheduleSettings() {
  const { data: tasks, error, refetch } = useTasks();
  // A group without tasks is missing from what groupBy returns, hence the empty defaults. While
  // the list is loading both are empty too, so what follows checks tasks before it says that
  // nothing is scheduled.
  const { upkeep = [], wanted = [] } = Object.groupBy(tasks?.filter(canRun) ?? [], (task) =>
    isUpkeep(task) ? "upkeep" : "wanted",
  );
  return (
    <SettingsPage title="Schedules" description="What Kestrune does by itself while it is open.">
      {error && !tasks && <Problem what="The tasks could not be listed." error={error} onRetry={refetch} />}
      {!tasks && !error && <Skeleton className="h-24" />}
      {tasks && wanted.length === 0 && (
        <EmptyState icon={CalendarClock} title="Nothing is scheduled">
          {isSchedulingPossible
            ? "Sources that go on changing can be updated at set times. You set that up on the source’s own page."
            : "Work that comes round at set times is listed here."}
        </EmptyState>
      )}
      {wanted.length > 0 && <TaskGroup tasks={wanted} />}
      {upkeep.length > 0 && (
        <TaskGroup
          title="Upkeep"
          description="Keeps your vault small, quick and sound. There is nothing for you to do."
          tasks={upkeep}
        />
      )}
    </SettingsPage>
  );
}

/**
 * Without a title and description the group stands without a heading of its own, as the first one
 * on the page does.
 */
interface TaskGroupProps {
  readonly title?: string;
  readonly description?: string;
  readonly tasks: readonly Task[];
}

function TaskGroup({ tasks, ...heading }: TaskGroupProps) {
  const { data: datastores = [] } = useDatastores();
  const names = useTaskNames();
  return (
    <SettingGroup {...heading}>
      {tasks.map((task) => {
        // Only imports have a guid to look for here. Where no source is found, as before a first
        // import is done, the name stands as plain text rather than as a link.
        const datastore = datastores.find(({ guid }) => guid === datastoreGuidOf(task));
        // The task's own name fills in until the map of names has an entry for it.
        const name = names.get(task.id) ?? task.name;
        return (
          <TaskRow
            key={task.id}
            task={task}
            name={name}
            label={
              datastore ? (
                <a href={placeOfAbout(datastore._id)} className="rounded text-text-link hover:underline">
                  {name}
                </a>
              ) : (
                name
              )
            }
          />
        );
      })}
    </SettingGroup>
  );
}
