import { CalendarClock } from "lucide-react";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { SettingGroup, SettingsPage } from "../setting-list.tsx";
import { TaskRow } from "./task-row.tsx";
import { useTasks } from "./tasks.ts";

export function ScheduleSettings() {
  const { data: tasks, error, refetch } = useTasks();
  return (
    <SettingsPage title="Schedules" description="What Kestrune does by itself while it is open.">
      {error && !tasks && <Problem what="The tasks could not be listed." error={error} onRetry={refetch} />}
      {!tasks && !error && <Skeleton className="h-24" />}
      {tasks?.length === 0 && (
        <EmptyState icon={CalendarClock} title="Nothing is scheduled">
          Work that comes round at set times, such as fetching what is new in a service, is listed here.
        </EmptyState>
      )}
      {tasks && tasks.length > 0 && (
        <SettingGroup>
          {tasks.map((task) => (
            <TaskRow key={task.id} task={task} />
          ))}
        </SettingGroup>
      )}
    </SettingsPage>
  );
}
