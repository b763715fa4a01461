import { cpSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { IcsCalendarPluginV2 } from "./ics-calendar-plugin-v2.ts";

const calendar = (...lines: readonly string[]) =>
  ["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:-//Test//EN", ...lines, "END:VCALENDAR", ""].join("\r\n");
const event = (...lines: readonly string[]) => ["BEGIN:VEVENT", ...lines, "END:VEVENT"];

const ZONE = [
  ...["BEGIN:VTIMEZONE", "TZID:Europe/Berlin", "BEGIN:STANDARD", "DTSTART:19701025T030000"],
  ...["TZOFFSETFROM:+0200", "TZOFFSETTO:+0100", "END:STANDARD", "END:VTIMEZONE"],
];
const WEEKLY = event(
  ...[
    "UID:w",
    "SUMMARY;LANGUAGE=de:Chor",
    "LOCATION:Hall\\, left",
    "DTSTART;TZID=Europe/Berlin:20240301T100000",
  ],
  ...["DURATION:PT1H", "RRULE:FREQ=WEEKLY;BYDAY=FR", "CREATED:20240101T080000Z", "DTSTAMP:20260101T000000Z"],
  ...["ORGANIZER;CN=Ann:mailto:ann@a.org", "ATTENDEE;CN=Bob;PARTSTAT=ACCEPTED:mailto:bob@a.org"],
  ...["URL:https://a.org", "BEGIN:VALARM", "ACTION:DISPLAY", "TRIGGER:-PT5M", "END:VALARM"],
);
const MOVED = event(
  ...["UID:w", "RECURRENCE-ID;TZID=Europe/Berlin:20240308T100000", "SUMMARY:Chor, later"],
  "DTSTART;TZID=Europe/Berlin:20240308T120000",
);
const HOLIDAY = event("SUMMARY:Holiday", "DTSTART;VALUE=DATE:20240101", "DESCRIPTION:See https://b.org");

async function importFiles(files: Readonly<Record<string, string>>, names = Object.keys(files)) {
  const folder = tempFolder();
  writeFiles(folder, files);
  const { context, ...told } = await createPluginContext(folder);
  const plugin = new IcsCalendarPluginV2();
  const chosen = names.map((name) => ({ path: join(folder, name), name }));
  const source = (
    names.length === 1 ? { type: "file", ...chosen[0] } : { type: "files", files: chosen }
  ) as ImportSource;
  const execute: typeof plugin.execute = ({ extraction, importInput }, ...rest) =>
    plugin.execute({ extraction, importInput: { ...importInput, source } }, ...rest);
  return { ...told, ...(await runPlugin({ execute }, folder, context)) };
}

it("makes a block of each event, by its start", async () => {
  const { blocks, find, result } = await importFiles({
    "Work.ics": calendar(...ZONE, ...WEEKLY, ...MOVED, ...HOLIDAY, ...HOLIDAY),
  });
  const [root, holiday, again] = blocks;
  expect(root).toMatchObject({
    ...{ content: "Work", container: null, structure_type: "set" },
    metadata: { entity: { properties: { event_count: 3, has_recurring_events: true } } },
  });
  expect(blocks.map(({ content, container }) => [content, container])).toEqual([
    ["Work", null],
    ...["Holiday", "Holiday", "Chor"].map((name) => [name, root?.source_uid]),
  ]);
  expect(again?.source_uid).toBe(`${holiday?.source_uid}-2`);
  expect(holiday).toMatchObject({
    ctime: 0,
    metadata: {
      ...{ shape: ["document", "entry", "event", "all-day"], propertyFlags: { hasLink: true } },
      entity: { properties: { is_all_day: true, created_at: new Date(0).toISOString(), updated_at: null } },
    },
  });
  const { metadata, additional_dates } = find("w")!;
  const start = Date.UTC(2024, 2, 1, 9);
  expect(JSON.parse(additional_dates)).toEqual({ startDate: start, endDate: start + 3_600_000 });
  expect(metadata).toMatchObject({
    entity: {
      properties: {
        ...{ title: "Chor", location: "Hall, left", organizer: "mailto:ann@a.org" },
        attendees: [{ email: "mailto:bob@a.org", name: "Bob", status: "accepted" }],
        recurrence_rule: '{"BYDAY":"FR","FREQ":"WEEKLY"}',
      },
    },
    component_entities: [{ entity_type: "Bookmark", entity_properties: { url: "https://a.org" } }],
    processed_data: { recurrence: "recurring", location: "Hall, left" },
    original: { timezone: "Europe/Berlin", recurrences: { "2024-03-08": { summary: "Chor, later" } } },
  });
  expect(metadata.original).not.toHaveProperty("dtstamp");
  expect(result.metadata).toMatchObject({ totalEventsProcessed: 3, hasRecurringEvents: true });
});

it("reads every event that can be read, of all calendars in a file", async () => {
  const twoStarts = event("UID:two", "DTSTART:20240101T080000Z", "DTSTART:20240101T100000Z");
  const { blocks, find, warnings, unread } = await importFiles({
    "All.ics": [
      calendar(...event("UID:first", "DESCRIPTION:One\u2028Two"), ...event("UID:endless").slice(0, -1)),
      // The parser takes this for the version of the calendar.
      calendar(...twoStarts, ...event("UID:version"), ...event("UID:last")).replaceAll("\r", "\r\r"),
    ].join(""),
  });
  expect(blocks.map(({ source_uid }) => source_uid).slice(1)).toEqual(["first", "last", "two"]);
  expect(find("first")!.metadata.processed_data.description).toBe("One\nTwo");
  expect(JSON.parse(find("two")!.additional_dates).startDate).toBe(Date.UTC(2024, 0, 1, 8));
  expect(warnings).toMatchObject([
    ...["version", "endless"].map((eventUid) => ({ code: "ICS_EVENT_ERROR", details: { eventUid } })),
    { message: "The calendar “All” could not be read in full.", leftOutFiles: 1 },
  ]);
  expect(unread).toEqual([{ uid: "version" }, { uid: "endless" }]);
});

it("keeps the calendars of several files apart, and what can't be read costs only itself", async () => {
  const { blocks, warnings, unread, result } = await importFiles(
    {
      ...{ "a/My.ics": calendar(...WEEKLY), "b/my.ics": calendar(...WEEKLY) },
      ...{ "page.ics": "<html></html>", "cut.ics": calendar(...WEEKLY, ...HOLIDAY).slice(0, -40) },
    },
    ["a/My.ics", "b/my.ics", "page.ics", "cut.ics", "gone.ics"],
  );
  expect(blocks.filter(({ source_uid }) => source_uid.endsWith("::w"))).toHaveLength(3);
  expect(new Set(blocks.map(({ source_uid }) => source_uid)).size).toBe(6);
  expect(warnings.map(({ code }) => code)).toEqual([
    ...["ICS_FILE_READ_ERROR", "ICS_FILE_NOT_FOUND", "ICS_EVENT_ERROR", "ICS_FILE_INCOMPLETE"],
  ]);
  expect(unread).toHaveLength(4);
  expect(result.metadata).toMatchObject({ filesSkipped: 2, eventsSkipped: 1, totalFilesProcessed: 3 });

  // Whoever reads the source again does so from its copy, where all files lie in one folder.
  const archived = result.sourceArchive?.type === "files" ? result.sourceArchive.files : [];
  const copies = archived.map(({ name, sourcePath }) => [name, readFileSync(sourcePath, "utf8")]);
  expect(new Set(archived.map(({ name }) => name.toLowerCase())).size).toBe(4);
  const again = await importFiles(Object.fromEntries(copies));
  expect(again.blocks.map(({ source_uid }) => source_uid)).toEqual(
    blocks.map(({ source_uid }) => source_uid),
  );
});

it("finds nothing new in a calendar the next time, and refuses a damaged one", async () => {
  const vault = await createTestVault();
  const file = join(vault.folder, "Work.ics");
  writeFiles(vault.folder, { "Work.ics": calendar(...ZONE, ...WEEKLY, ...HOLIDAY) });
  const first = await importInThread(vault, "ics-calendar", file);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 3 });
  const copy = join(vault.folder, "copy", "Work.ics");
  cpSync(file, copy);
  rmSync(file);
  const again = await importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  const unchanged = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };
  expect(again.statistics.activity).toMatchObject({ ...unchanged, blocksUnchanged: 3 });

  const later = WEEKLY.map((line) => line.replace("20240301T", "20240308T"));
  writeFiles(vault.folder, { "copy/Work.ics": calendar(...ZONE, ...later, ...HOLIDAY) });
  const moved = await importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  expect(moved.statistics.activity).toMatchObject({ ...unchanged, blocksModified: 1 });
  const starts = `SELECT date_value FROM block_dates AS date JOIN block_date_types AS kind ON kind._id = date.type
    WHERE kind.type = 'startDate' ORDER BY date_value DESC LIMIT 1`;
  expect(vault.client.db.get(starts)).toEqual({ date_value: Date.UTC(2024, 2, 8, 9) });

  writeFiles(vault.folder, { "copy/Work.ics": "" });
  const damaged = importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  await expect(damaged).rejects.toThrow("None of the chosen files");
});
