/*
 * Checks that dates reach the right task when an earlier task has none.
 */
import { expect, it } from "vitest";
import { dateEnmlTasks } from "./date-enml-tasks.ts";

it("writes behind each task when it is due", () => {
  const task = (title: string, rest = {}) => ({
    entity_type: "Task",
    entity_subtype: "evernote",
    entity_properties: { title, ...rest },
  });
  // Months count from 0, so this is 1 March at nine in local time, which is the same day when read
  // back in that zone.
  const due = { due_date: new Date(2024, 2, 1, 9).toISOString(), due_date_ui_option: "date_only" };
  const metadata = JSON.stringify({ component_entities: [task("Rent"), task("Plumber", due)] });
  const write = (title: string, dates = "") =>
    `<div data-task="false"><en-todo checked="false"/>${title}${dates}</div>`;
  expect(dateEnmlTasks(write("Rent") + write("Plumber"), metadata)).toBe(
    write("Rent") + write("Plumber", " (due 1 March 2024)"),
  );
});
