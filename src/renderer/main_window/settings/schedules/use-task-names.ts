import { useMemo } from "react";
import { useDatastores } from "../../queries/datastores.ts";
import { datastoreGuidOf, nameTask } from "./scheduled-source.ts";
import { useTasks } from "./tasks.ts";

/** What the scheduled tasks are called, by their ids. */
export function useTaskNames(): ReadonlyMap<string, string> {
  const { data: tasks } = useTasks();
  const { data: datastores } = useDatastores();
  return useMemo(() => {
    const datastoreOf = (guid: string | undefined) =>
      datastores?.find((datastore) => datastore.guid === guid);
    return new Map(tasks?.map((task) => [task.id, nameTask(task, datastoreOf(datastoreGuidOf(task)))]));
  }, [tasks, datastores]);
}
