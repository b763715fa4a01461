/*
 * Runs dateTasks on a checklist in which one box is no task, and compares the attributes of every
 * block afterwards.
 */
import { expect, it } from "vitest";
import { formatDay, formatMoment } from "../../formats/times.ts";
import { dateTasks } from "./date-tasks.ts";

const task = (title: string, dates: object = {}) => ({
  entity_type: "Task",
  entity_subtype: "evernote",
  entity_properties: { title, ...dates },
});
const box = { type: "list_item", attributes: { markerType: "checkbox" } };

it("tells when tasks are due and remind of themselves, beside each of them", () => {
  // One in the morning in UTC is still 20:00 on 3 March in New York, so the whole-day task is due
  // on the 3rd, wherever the test runs.
  const due_date = "2024-03-04T01:00:00.000Z";
  const reminders = ["2024-03-02T09:00:00.000Z", "2024-03-03T09:00:00.000Z"];
  const wholeDay = { due_date_ui_option: "date_only", time_zone: "America/New_York" };
  const tasks = [
    task("Buy  milk", { due_date, ...wholeDay }),
    task("Rest"),
    task("Bake", { due_date, reminders }),
  ];
  // Each marker opens the text of one block, and the first block has none. “Buy milk” must match a
  // title with two blanks, and the box before it must not use up a task.
  const content = {
    text: "\uFFFC\uFFFCnot a task\uFFFCBuy milk\uFFFCRest\uFFFCBake",
    blocks: [{ type: "bullet_list" }, box, box, box, box],
    marks: [],
  };
  const { blocks } = dateTasks(content, tasks);
  const [first, second] = reminders.map((time) => formatMoment(new Date(time)));
  expect(blocks.map((block) => (block as Partial<typeof box>).attributes)).toEqual([
    undefined,
    box.attributes,
    { markerType: "checkbox", dates: `Due ${formatDay(new Date(2024, 2, 3))}` },
    box.attributes,
    {
      markerType: "checkbox",
      dates: `Due ${formatMoment(new Date(due_date))} · Reminder on ${first} · Reminder on ${second}`,
    },
  ]);
  // An unreadable date leaves nothing to tell, so the very same object comes back.
  expect(dateTasks(content, [task("Buy milk", { due_date: "?" })])).toBe(content);
});
