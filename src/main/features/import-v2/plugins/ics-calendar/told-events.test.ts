import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { readCalendarEvent } from "../../../../../../shared/calendar/calendar-event.ts";
import { describeEvent } from "../../../../libs/describe-event.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { IcsCalendarPluginV2 } from "./ics-calendar-plugin-v2.ts";

const ZONE = "TZID=Europe/Berlin";
const event = (title: string, ...lines: readonly string[]) =>
  ["BEGIN:VEVENT", `UID:${title}`, `SUMMARY:${title}`, ...lines, "END:VEVENT"].join("\n");
/** What a change writes anew stands there as in the series. */
const dateOn = (day: string, newDay: string, ...lines: readonly string[]) =>
  event(
    "Choir",
    `RECURRENCE-ID;${ZONE}:202401${day}T190000`,
    `DTSTART;${ZONE}:202401${newDay}T190000`,
    `DTEND;${ZONE}:202401${newDay}T200000`,
    ...lines,
  );

async function tell(events: readonly string[]) {
  const folder = tempFolder();
  const path = join(folder, "Family.ics");
  writeFileSync(path, ["BEGIN:VCALENDAR", "VERSION:2.0", ...events, "END:VCALENDAR", ""].join("\n"));
  const plugin = new IcsCalendarPluginV2();
  const source = { type: "file" as const, path, name: "Family.ics", size: 0 };
  const execute: typeof plugin.execute = ({ extraction, importInput }, ...rest) =>
    plugin.execute({ extraction, importInput: { ...importInput, source } }, ...rest);
  const { context } = await createPluginContext(folder);
  const { blocks } = await runPlugin({ execute }, folder, context);
  return blocks.flatMap(({ content, metadata }) => {
    const told = readCalendarEvent(metadata);
    return told ? [[content, ...describeEvent(told)].join("\n")] : [];
  });
}

it("says which appointments and which dates of a series don’t take place, and what differs on others", async () => {
  const told = await tell([
    event("Dentist", "STATUS:CANCELLED", "DTSTART;VALUE=DATE:20240101"),
    event(
      "Choir",
      "LOCATION:Room 5",
      "DESCRIPTION:Bring <b>tea</b>",
      `DTSTART;${ZONE}:20240102T190000`,
      `DTEND;${ZONE}:20240102T200000`,
      "RRULE:FREQ=WEEKLY;BYDAY=TU",
      `EXDATE;${ZONE}:20240130T190000`,
    ),
    dateOn("23", "23", "STATUS:CANCELLED"),
    dateOn("09", "10", "LOCATION:Room 5", "DESCRIPTION:Bring <b>tea</b>"),
    dateOn("02", "02", "ATTENDEE;PARTSTAT=DECLINED:mailto:ada@example.org"),
    dateOn(
      "16",
      "16",
      "LOCATION:Townhall",
      "DESCRIPTION:The boat is sold",
      "ATTACH;FILENAME=Minutes:https://a.example",
    ),
  ]);
  expect(told).toEqual([
    "Dentist\nCancelled\nWhen: Mon, 1 January 2024",
    `Choir
When: Tue, 2 January 2024, 19:00–20:00 (Europe/Berlin)
Repeats: Every week on Tuesday
Not on: Tue, 9 January 2024; Tue, 23 January 2024; Tue, 30 January 2024
Where: Room 5

Bring tea

Changed once: Wed, 10 January 2024, 19:00–20:00 (Europe/Berlin)
Changed once: Tue, 16 January 2024, 19:00–20:00 (Europe/Berlin), Townhall
Link: Minutes
https://a.example
The boat is sold`,
  ]);
});
