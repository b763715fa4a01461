import { taskDatesOf } from "../../../../../../shared/reading/text/date-tasks.ts";
import { writeTaskDates } from "../../../../../../shared/reading/text/write-task-dates.ts";
import { parseRecord, recordOf } from "../../../../../../shared/values.ts";

/** As the import writes it, up to the end of its text. */
const TASK = /<div data-task="[^"]*">.*?(?=<\/div>)/gs;

/** Evernote keeps beside the text of a note when its tasks are due: in the text, every reader of the file sees it. */
export function dateEnmlTasks(enml: string, metadata: string | null): string {
  if (!enml.includes("data-task=")) return enml;
  const entities = parseRecord(metadata)?.component_entities;
  const dates = taskDatesOf(Array.isArray(entities) ? entities.map(recordOf) : []);
  let next = 0;
  return enml.replace(TASK, (task) => {
    const date = dates[next];
    next += 1;
    return date ? `${task} (${writeTaskDates(date)})` : task;
  });
}
