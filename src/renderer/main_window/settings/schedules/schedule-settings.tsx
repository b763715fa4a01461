import { CalendarClock } from "lucide-react";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useDatastores } from "../../queries/datastores.ts";
import { hrefTo } from "../../routing/route.ts";
import { isSchedulingPossible } from "../../sources/scheduling.ts";
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { datastoreGuidOf, nameTask } from "./scheduled-source.ts";
import { TaskRow } from "./task-row.tsx";
import { useTasks } from "./tasks.ts";

export function ScheduleSettings() {
  const { data: tasks, error, refetch } = useTasks();
  const { data: datastores = [] } = useDatastores();
  return (
    <SettingsPage title="Schedules" description="What Kestrune does by itself while it is open.">
      {error && !tasks && <Problem what="The tasks could not be listed." error={error} onRetry={refetch} />}
      {!tasks && !error && <Skeleton className="h-24" />}
      {tasks?.length === 0 && (
        <EmptyState icon={CalendarClock} title="Nothing is scheduled">
          {isSchedulingPossible
            ? "Sources that go on changing on this computer can be read again at set times. You set that up on the source’s own page."
            : "Work that comes round at set times is listed here."}
        </EmptyState>
      )}
      {tasks && tasks.length > 0 && (
        <SettingGroup>
          {tasks.map((task) => {
            const datastore = datastores.find(({ guid }) => guid === datastoreGuidOf(task));
            const name = nameTask(task, datastore);
            return (
              <TaskRow
                key={task.id}
                task={task}
                name={name}
                label={
                  datastore ? (
                    <a
                      href={hrefTo(`/sources/${datastore._id}`)}
                      className="rounded text-text-link hover:underline"
                    >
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
      )}
    </SettingsPage>
  );
}
