import { type AnnotatedContent, BLOCK_MARKER } from "../../content/content-tree.ts";
import { formatDay, formatMoment } from "../../formats/times.ts";

type Fields = Readonly<Record<string, unknown>>;

/** Tells beside the tasks of an Evernote note when they are due, and when they remind of themselves. */
export function dateTasks(content: AnnotatedContent, entities: readonly Fields[]): AnnotatedContent {
  const tasks = entities
    .filter(({ entity_type, entity_subtype }) => entity_type === "Task" && entity_subtype === "evernote")
    .map(({ entity_properties }) => (entity_properties ?? {}) as Fields);
  if (!tasks.some(writeDates)) return content;
  const texts = content.text.split(BLOCK_MARKER).slice(1);
  let next = 0;
  const blocks = content.blocks.map((block, index) => {
    const { attributes, ...rest } = block as Fields;
    const task = tasks[next];
    // Other boxes can stand around them.
    const isTask = (attributes as Fields | undefined)?.markerType === "checkbox";
    if (!task || !isTask || toWords(texts[index]) !== toWords(task.title)) return block;
    next += 1;
    const dates = writeDates(task);
    return dates ? { ...rest, attributes: { ...(attributes as Fields), dates } } : block;
  });
  return { ...content, blocks };
}

/** "Due 3 Mar 2024 · Reminder on 2 March 2024 at 14:05", or nothing. */
function writeDates({ due_date, due_date_ui_option, time_zone, reminders }: Fields): string {
  const due = readTime(due_date);
  const isWholeDay = due_date_ui_option === "date_only";
  const times = Array.isArray(reminders) ? reminders.flatMap((time) => readTime(time) ?? []) : [];
  return [
    ...(due ? [`Due ${isWholeDay ? formatDay(toDayInZone(due, time_zone)) : formatMoment(due)}`] : []),
    ...times.map((time) => `Reminder on ${formatMoment(time)}`),
  ].join(" · ");
}

function readTime(text: unknown): Date | undefined {
  const time = new Date(typeof text === "string" ? text : Number.NaN);
  return Number.isNaN(time.getTime()) ? undefined : time;
}

/** The local time that reads as this one does where the task was written: its day doesn't depend on the reader. */
function toDayInZone(time: Date, timeZone: unknown): Date {
  if (typeof timeZone !== "string") return time;
  try {
    return new Date(time.toLocaleString("en-US", { timeZone }));
  } catch {
    // A zone that this computer doesn't know.
    return time;
  }
}

const toWords = (text: unknown): string => (typeof text === "string" ? text.trim().replace(/\s+/g, " ") : "");
