/*
 * Checks that dates land only on the checkboxes whose text matches the next waiting task's title,
 * and that a list without usable dates changes nothing.
 */
import { expect, it } from "vitest";
import { dateTasks } from "./date-tasks.ts";

const task = (title: string, dates: object = {}) => ({
  entity_type: "Task",
  entity_subtype: "evernote",
  entity_properties: { title, ...dates },
});
const box = { type: "list_item", attributes: { markerType: "checkbox" } };

it("tells when tasks are due and remind of themselves, beside each of them", () => {
  // New York is five hours behind UTC in early March, so 01:00 on the 4th is 20:00 on the 3rd, the
  // hour expected below.
  const due_date = "2024-03-04T01:00:00.000Z";
  const reminder = "2024-03-02T09:00:00.000Z";
  const tasks = [
    task("Buy  milk", { due_date, due_date_ui_option: "date_only", time_zone: "America/New_York" }),
    task("Rest"),
    task("Bake", { due_date, reminders: [reminder, "?"] }),
  ];
  // The box "not a task" comes first and uses up no task, so "Buy milk" still gets its own dates.
  const content = {
    text: "\uFFFC\uFFFCnot a task\uFFFCBuy milk\uFFFCRest\uFFFCBake",
    blocks: [{ type: "bullet_list" }, box, box, box, box],
    marks: [],
  };
  const { blocks } = dateTasks(content, tasks);
  expect(blocks.map(({ attributes }) => (attributes as { dates?: object } | undefined)?.dates)).toEqual([
    undefined,
    undefined,
    // It was the evening of the third there, whatever the clock here says.
    { due: new Date(2024, 2, 3, 20).getTime(), isDueOnDay: true, reminders: [] },
    undefined,
    { due: Date.parse(due_date), isDueOnDay: false, reminders: [Date.parse(reminder)] },
  ]);
  // An unreadable date counts as none, so the same object comes back, not a copy.
  expect(dateTasks(content, [task("Buy milk", { due_date: "?" })])).toBe(content);
});
