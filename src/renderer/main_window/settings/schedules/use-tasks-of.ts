import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { datastoreGuidOf } from "./scheduled-source.ts";
import { type Task, useTasks } from "./tasks.ts";

/** The schedules that keep a source up to date. */
export function useTasksOf({ guid }: UiDatastore): readonly Task[] | undefined {
  return useTasks().data?.filter((task) => datastoreGuidOf(task) === guid);
}
