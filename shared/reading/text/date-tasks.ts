import { type PlainRecord, recordOf } from "../../values.ts";
import { type AnnotatedText, attributesOf, BLOCK_MARKER } from "../annotated-text.ts";
import { toDayInZone } from "../to-day-in-zone.ts";

/** Times are milliseconds since the epoch, to be read by the clock of this computer. */
export interface TaskDates {
  readonly due: number | null;
  /** It is due on that day, at no certain time. */
  readonly isDueOnDay: boolean;
  readonly reminders: readonly number[];
}

/** Tells of the tasks of an Evernote note, as the attribute `dates`, when they are due and remind of themselves. */
export function dateTasks(content: AnnotatedText, entities: readonly PlainRecord[]): AnnotatedText {
  const tasks = tasksOf(entities);
  if (!tasks.some(readDates)) return content;
  const texts = content.text.split(BLOCK_MARKER).slice(1);
  let next = 0;
  const blocks = content.blocks.map((block, index) => {
    const attributes = attributesOf(block);
    const task = tasks[next];
    // Other boxes can stand around them.
    const isTask = attributes.markerType === "checkbox";
    if (!task || !isTask || toWords(texts[index]) !== toWords(task.title)) return block;
    next += 1;
    const dates = readDates(task);
    return dates ? { ...block, attributes: { ...attributes, dates } } : block;
  });
  return { ...content, blocks };
}

const tasksOf = (entities: readonly PlainRecord[]): PlainRecord[] =>
  entities
    .filter(({ entity_type, entity_subtype }) => entity_type === "Task" && entity_subtype === "evernote")
    .map(({ entity_properties }) => recordOf(entity_properties));

/** Of each task of an Evernote note, in their order. */
export const taskDatesOf = (entities: readonly PlainRecord[]): (TaskDates | undefined)[] =>
  tasksOf(entities).map(readDates);

function readDates({
  due_date,
  due_date_ui_option,
  time_zone,
  reminders,
}: PlainRecord): TaskDates | undefined {
  const due = readTime(due_date);
  const isDueOnDay = due_date_ui_option === "date_only";
  const times = Array.isArray(reminders) ? reminders.flatMap((time) => readTime(time) ?? []) : [];
  if (due === null && times.length === 0) return undefined;
  return {
    due: due !== null && isDueOnDay ? toDayInZone(due, time_zone) : due,
    isDueOnDay,
    reminders: times,
  };
}

function readTime(text: unknown): number | null {
  const time = typeof text === "string" ? Date.parse(text) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

const toWords = (text: unknown): string => (typeof text === "string" ? text.trim().replace(/\s+/g, " ") : "");
