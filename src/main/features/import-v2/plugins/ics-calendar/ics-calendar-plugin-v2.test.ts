/*
 * Checks the calendar import on small calendars that are written as text. `importFiles` runs the
 * plugin alone on a temporary folder and returns its blocks, warnings and result. Tests about
 * updates call `importInThread` instead, which writes into the database of a test vault, so that a
 * second import can be compared with the first. The helpers `calendar`, `event` and `zoneOf`
 * produce the lines, which leaves in each test the properties that matter to it.
 */
import { cpSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { PIXEL } from "../word/testing/write-docx.ts";
import { IcsCalendarPluginV2 } from "./ics-calendar-plugin-v2.ts";

// Some tests set `TZ`. Left in place, it would shift times without a zone in the tests that
// follow.
afterEach(() => vi.unstubAllEnvs());

/**
 * The empty last element ends the text with a line break, so two calendars can be joined and the
 * second still begins on a line of its own.
 */
const calendar = (...lines: readonly string[]) =>
  ["BEGIN:VCALENDAR", "VERSION:2.0", "PRODID:-//Test//EN", ...lines, "END:VCALENDAR", ""].join("\r\n");
/**
 * Gives lines rather than text, so a test can leave out the last one to get an event that never
 * ends.
 */
const event = (...lines: readonly string[]) => ["BEGIN:VEVENT", ...lines, "END:VEVENT"];

/**
 * Has standard time alone. The dates in March that use it lie before the change to summer time, so
 * 10:00 there is 09:00 UTC.
 */
const ZONE = [
  "BEGIN:VTIMEZONE",
  "TZID:Europe/Berlin",
  "BEGIN:STANDARD",
  "DTSTART:19701025T030000",
  "TZOFFSETFROM:+0200",
  "TZOFFSETTO:+0100",
  "END:STANDARD",
  "END:VTIMEZONE",
];
/**
 * Has something for nearly every property that is mapped. The parameter on SUMMARY makes the
 * parser return an object instead of a string, and the end has to come from the duration.
 */
const WEEKLY = event(
  "UID:w",
  "SUMMARY;LANGUAGE=de:Chor",
  "LOCATION:Hall\\, left",
  "DTSTART;TZID=Europe/Berlin:20240301T100000",
  "DURATION:PT1H",
  "RRULE:FREQ=WEEKLY;BYDAY=FR",
  "CREATED:20240101T080000Z",
  "DTSTAMP:20260101T000000Z",
  "ORGANIZER;CN=Ann:mailto:ann@a.org",
  "ATTENDEE;CN=Bob;PARTSTAT=ACCEPTED:mailto:bob@a.org",
  "URL:https://a.org",
  "BEGIN:VALARM",
  "ACTION:DISPLAY",
  "TRIGGER:-PT5M",
  "END:VALARM",
);
/**
 * Shares its UID with `WEEKLY` and names the date it replaces, so it belongs to that series and
 * gets no block of its own.
 */
const MOVED = event(
  "UID:w",
  "RECURRENCE-ID;TZID=Europe/Berlin:20240308T100000",
  "SUMMARY:Chor, later",
  "DTSTART;TZID=Europe/Berlin:20240308T120000",
);
/**
 * Has no UID, so its id is made from its title and dates. It also has no creation date, and its
 * link stands in the description alone.
 */
const HOLIDAY = event("SUMMARY:Holiday", "DTSTART;VALUE=DATE:20240101", "DESCRIPTION:See https://b.org");

/**
 * `names` sets which files are chosen and in which order. It may name one that was never written,
 * to test a missing file.
 */
async function importFiles(files: Readonly<Record<string, string | Buffer>>, names = Object.keys(files)) {
  const folder = tempFolder();
  writeFiles(folder, files);
  const { context, ...told } = await createPluginContext(folder);
  const plugin = new IcsCalendarPluginV2();
  const chosen = names.map((name) => ({ path: join(folder, name), name }));
  // A single choice and several ones reach the plugin as different kinds of source, so the number
  // of names decides which path is tested.
  const source = (
    names.length === 1 ? { type: "file", ...chosen[0] } : { type: "files", files: chosen }
  ) as ImportSource;
  // `runPlugin` is given the folder, but the plugin should see the chosen files. The wrapper swaps
  // the source and passes everything else on.
  const execute: typeof plugin.execute = ({ extraction, importInput }, ...rest) =>
    plugin.execute({ extraction, importInput: { ...importInput, source } }, ...rest);
  return { ...told, ...(await runPlugin({ execute }, folder, context)) };
}

it("calls calendars like their files, with what each calls itself where several have one name", async () => {
  const events = (name: string) => calendar(`X-WR-CALNAME:${name}`, ...HOLIDAY);
  const paths = ["a/basic.ics", "b/basic.ics", "Work.ics"];
  const { blocks } = await importFiles(
    Object.fromEntries(paths.map((path, index) => [path, events(`${index}`)])),
  );
  // Calendars are the blocks without a container. The empty array drops the events from the list.
  const titles = blocks.flatMap(({ container, content }) => (container === null ? content : []));
  // Two files are called "basic", so these get what the calendar calls itself in brackets. "Work"
  // stands alone and keeps its file name, though it calls itself "2".
  expect(titles).toEqual(["basic (0)", "basic (1)", "Work"]);
});

it("makes a block of each event, by its start", async () => {
  const { blocks, find, result } = await importFiles({
    "Work.ics": calendar(...ZONE, ...WEEKLY, ...MOVED, ...HOLIDAY, ...HOLIDAY),
  });
  // The holidays of 1 January come before the choir of 1 March, although the file has them last.
  const [root, holiday, again] = blocks;
  // Four events are written and three are counted, as the moved date is part of its series.
  expect(root).toMatchObject({
    content: "Work",
    container: null,
    structure_type: "set",
    metadata: { entity: { properties: { event_count: 3, has_recurring_events: true } } },
  });
  expect(blocks.map(({ content, container }) => [content, container])).toEqual([
    ["Work", null],
    ...["Holiday", "Holiday", "Chor"].map((name) => [name, root?.source_uid]),
  ]);
  // Both holidays have the same title and dates and thus the same hash, so the second one is
  // numbered.
  expect(again?.source_uid).toBe(`${holiday?.source_uid}-2`);
  // Nothing tells when the holiday was created, so the block's time is 0 and `created_at` shows
  // the start of 1970.
  expect(holiday).toMatchObject({
    ctime: 0,
    metadata: {
      shape: ["document", "entry", "event", "all-day"],
      propertyFlags: { hasLink: true },
      entity: { properties: { is_all_day: true, created_at: new Date(0).toISOString(), updated_at: null } },
    },
  });
  const { metadata, additional_dates } = find("w")!;
  // Months count from 0, so this is 1 March, 09:00 UTC or 10:00 in Berlin. The duration of one
  // hour gives the end, 3,600,000 ms later.
  const start = Date.UTC(2024, 2, 1, 9);
  expect(JSON.parse(additional_dates)).toEqual({ startDate: start, endDate: start + 3_600_000 });
  // The parts of the rule are sorted by name, which puts BYDAY before FREQ although the file has
  // them the other way round. The moved date appears under the day it replaces, 8 March.
  expect(metadata).toMatchObject({
    entity: {
      properties: {
        title: "Chor",
        location: "Hall, left",
        organizer: "mailto:ann@a.org",
        organizer_name: "Ann",
        attendees: [{ email: "mailto:bob@a.org", name: "Bob", status: "accepted" }],
        recurrence_rule: '{"BYDAY":"FR","FREQ":"WEEKLY"}',
      },
    },
    component_entities: [{ entity_type: "Bookmark", entity_properties: { url: "https://a.org" } }],
    processed_data: { recurrence: "recurring", location: "Hall, left" },
    original: { timezone: "Europe/Berlin", recurrences: { "2024-03-08": { summary: "Chor, later" } } },
  });
  // DTSTAMP may change with each export. If it were kept, an unchanged event would look modified
  // at the next import.
  expect(metadata.original).not.toHaveProperty("dtstamp");
  expect(result.metadata).toMatchObject({ totalEventsProcessed: 3, hasRecurringEvents: true });
});

it("loses only the event in which something doesn’t end", async () => {
  const alarm = ["BEGIN:VALARM", "TRIGGER:-PT5M"];
  const task = ["BEGIN:VTODO", "UID:task", "END:VTODO"];
  // "bad" has an alarm that is still open when the event ends. "open" lacks its own end, so it
  // stops where the task begins. "last" has the same alarm, properly closed, and shows that the
  // alarm itself does no harm.
  const { blocks, warnings } = await importFiles({
    "Work.ics": calendar(
      ...HOLIDAY,
      ...event("UID:bad", "SUMMARY:Lunch\\, late", ...alarm),
      ...WEEKLY,
      ...event("UID:open", "SUMMARY:Call").slice(0, -1),
      ...task,
      ...event("UID:last", "SUMMARY:Last", ...alarm, "END:VALARM"),
    ),
  });
  // An event without a start comes before those that have one, which puts "Last" first.
  expect(blocks.map(({ content }) => content)).toEqual(["Work", "Last", "Holiday", "Chor"]);
  // A task gets no block. It is kept with the calendar's original data.
  expect(blocks[0]!.metadata.original.otherComponents).toMatchObject([{ uid: "task" }]);
  expect(warnings).toMatchObject([
    ...["Lunch, late", "Call"].map((title) => ({ message: `The event “${title}” could not be imported.` })),
  ]);
});

it("reads a calendar in which a time zone changes each hour", async () => {
  // The expected start depends on the zone of the computer: 10:00 in Berlin is 09:00 UTC, while
  // the zone's own offset of -0400 would give 14:00.
  vi.stubEnv("TZ", "Europe/Berlin");
  // Replaces the yearly rules to the end of their lines, so both changes of the zone claim to
  // happen every hour.
  const zone = zoneOf("Atlantic", ["-0400", "-0300"]).map((line) => line.replace(/FREQ=.*/, "FREQ=HOURLY"));
  const call = event("UID:call", "DTSTART;TZID=Atlantic:20240301T100000");
  const { blocks, find } = await importFiles({ "Work.ics": calendar(...zone, ...call, ...HOLIDAY) });
  expect(blocks).toHaveLength(3);
  // As if nobody had defined the zone.
  expect(JSON.parse(find("call")!.additional_dates).startDate).toBe(Date.UTC(2024, 2, 1, 9));
});

it("reads every event that can be read, of all calendars in a file", async () => {
  // The first of the two starts is expected to win, 08:00 and not 10:00.
  const twoStarts = event("UID:two", "DTSTART:20240101T080000Z", "DTSTART:20240101T100000Z");
  // Nobody defines this zone, and there are several of that name.
  const unclear = event("UID:unclear", "DTSTART;TZID=PST:20240102T080000");
  // Two calendars in one text: "endless" is still open when the first one ends, and the second has
  // a doubled carriage return in each line break. Neither may cost the other events.
  const { blocks, find, warnings, unread } = await importFiles({
    "All.ics": [
      calendar(...event("UID:first", "DESCRIPTION:One\u2028Two"), ...event("UID:endless").slice(0, -1)),
      // The parser takes this for the version of the calendar.
      calendar(...twoStarts, ...unclear, ...event("UID:version"), ...event("UID:last")).replaceAll(
        "\r",
        "\r\r",
      ),
    ].join(""),
  });
  // "first" and "last" have no start and lead the list; the other two follow by date, 1 and 2
  // January.
  expect(blocks.map(({ source_uid }) => source_uid).slice(1)).toEqual(["first", "last", "two", "unclear"]);
  expect(find("first")!.metadata.processed_data.description).toBe("One\nTwo");
  expect(JSON.parse(find("two")!.additional_dates).startDate).toBe(Date.UTC(2024, 0, 1, 8));
  expect(warnings).toMatchObject([
    ...["version", "endless"].map((uid) => ({
      message: "An event could not be imported.",
      details: { uid },
    })),
  ]);
  expect(unread).toEqual([{ uid: "version" }, { uid: "endless" }]);
});

it("keeps the calendars of several files apart, and what can't be read costs only itself", async () => {
  // The two files called "my" differ in folder and case alone. Cutting 40 characters removes both
  // END lines and part of the holiday's link, so the choir in that file stays whole. "gone.ics" is
  // chosen but never written.
  const { blocks, warnings, unread, result } = await importFiles(
    {
      "a/My.ics": calendar(...WEEKLY),
      "b/my.ics": calendar(...WEEKLY),
      "page.ics": "<html></html>",
      "cut.ics": calendar(...WEEKLY, ...HOLIDAY).slice(0, -40),
    },
    ["a/My.ics", "b/my.ics", "page.ics", "cut.ics", "gone.ics"],
  );
  // The same UID is in three files, so each copy is named after its calendar, as in "…::w". With
  // the three calendars that makes six distinct ids.
  expect(blocks.filter(({ source_uid }) => source_uid.endsWith("::w"))).toHaveLength(3);
  expect(new Set(blocks.map(({ source_uid }) => source_uid)).size).toBe(6);
  expect(warnings.map(({ code }) => code)).toEqual([
    "ICS_FILE_READ_ERROR",
    "ICS_FILE_NOT_FOUND",
    "ENTRY_FAILED",
    "ICS_FILE_INCOMPLETE",
  ]);
  expect(unread).toHaveLength(4);
  // Five files were chosen: three were read, while the page and the missing one were skipped. The
  // event that was skipped is the holiday that was cut off.
  expect(result.metadata).toMatchObject({ filesSkipped: 2, eventsSkipped: 1, totalFilesProcessed: 3 });

  // Whoever reads the source again does so from its copy, where all files lie in one folder.
  const archived = result.sourceArchive?.type === "files" ? result.sourceArchive.files : [];
  const copies = archived.map(({ name, sourcePath }) => [name, readFileSync(sourcePath, "utf8")]);
  // Names are compared in lower case because "My.ics" and "my.ics" would overwrite each other on a
  // file system that ignores case. The page is copied too; the missing file can't be.
  expect(new Set(archived.map(({ name }) => name.toLowerCase())).size).toBe(4);
  // The ids of the calendars contain a hash of the archived name, so reading the copies has to
  // lead to the same ids in the same order.
  const again = await importFiles(Object.fromEntries(copies));
  expect(again.blocks.map(({ source_uid }) => source_uid)).toEqual(
    blocks.map(({ source_uid }) => source_uid),
  );
});

/**
 * Takes the offset of standard time first, then that of summer time; each part changes from the
 * other's offset. Summer begins on the first Sunday of April until 2006 and on the second Sunday
 * of March from 2007.
 */
const zoneOf = (name: string, [standard, daylight]: readonly [string, string]) => [
  "BEGIN:VTIMEZONE",
  `TZID:${name}`,
  "BEGIN:STANDARD",
  "DTSTART:16011104T020000",
  `TZOFFSETFROM:${daylight}`,
  `TZOFFSETTO:${standard}`,
  "RRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=11",
  "END:STANDARD",
  // Until 2006, summer began later.
  "BEGIN:DAYLIGHT",
  "DTSTART:16010401T020000",
  `TZOFFSETFROM:${standard}`,
  `TZOFFSETTO:${daylight}`,
  "RRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=4;UNTIL=20060402T060000Z",
  "END:DAYLIGHT",
  "BEGIN:DAYLIGHT",
  "DTSTART:20070311T020000",
  `TZOFFSETFROM:${standard}`,
  `TZOFFSETTO:${daylight}`,
  "RRULE:FREQ=YEARLY;BYDAY=2SU;BYMONTH=3",
  "END:DAYLIGHT",
  "END:VTIMEZONE",
];

it.each([
  ["Atlantic", "Atlantic"],
  // The parser would take it for Paraguay’s, where it is winter then.
  ["Customized Time Zone", "Customized Time Zone"],
  ["(UTC-04:00) Halifax\\, Moncton", '"(UTC-04:00) Halifax, Moncton"'],
  ["tzone://Microsoft/Custom", "tzone://Microsoft/Custom"],
  // The parser refuses it, as several zones are called that.
  ["AST", "AST"],
])("reads times in the zone “%s” as its calendar defines it", async (name, parameter) => {
  // Local times and what they are in UTC. On 20 March 2005 the old rule still applies, so 10:00 is
  // 14:00; the newer rule would give 13:00. On 10 March 2024, 02:30 is left out by the clocks and
  // counts with the offset before the change, which makes it the same moment as 03:30. On 3
  // November, 01:30 comes twice and the first is meant, at -0300.
  const times = {
    "20050320T100000": "2005-03-20T14:00",
    "20060701T100000": "2006-07-01T13:00",
    "20240310T013000": "2024-03-10T05:30",
    "20240310T023000": "2024-03-10T06:30",
    "20240310T033000": "2024-03-10T06:30",
    "20241103T013000": "2024-11-03T04:30",
    "20241103T020000": "2024-11-03T06:00",
    "20250101T100000": "2025-01-01T14:00",
  };
  const events = Object.keys(times).flatMap((time) =>
    event(`UID:${time}`, `DTSTART;TZID=${parameter}:${time}`, "DURATION:PT1H"),
  );
  // One EXDATE line holds a date on either side of the change to summer time, so a single offset
  // for the whole line would get one of them wrong.
  const series = event(
    "UID:series",
    `DTSTART;TZID=${parameter}:20240301T220000`,
    "RRULE:FREQ=DAILY;UNTIL=20240401T220000",
    `EXDATE;TZID=${parameter}:20240302T220000,20240312T220000`,
  );
  const zone = zoneOf(name, ["-0400", "-0300"]);
  // "common" names no zone for its start, yet 10:00 at -0300 is expected, which is 13:00 UTC. Its
  // end is already in UTC and stays at 14:00. The plain day must not be shifted at all.
  const others = [
    ...event("UID:common", "DTSTART:20240701T100000", "DTEND:20240701T140000Z"),
    ...event("UID:day", "DTSTART;VALUE=DATE:20240701"),
  ];
  const { find } = await importFiles({ "Work.ics": calendar(...events, ...series, ...others, ...zone) });
  const start = "2024-07-01T13:00:00.000Z";
  const end = "2024-07-01T14:00:00.000Z";
  expect(find("common")!.metadata.original).toMatchObject({ start, end });
  expect(find("day")!.metadata.original.start).toBe("2024-07-01T00:00:00.000Z");
  for (const [time, start] of Object.entries(times)) {
    expect(find(time)!.metadata.entity.properties.start_datetime).toBe(`${start}:00.000Z`);
  }
  // 22:00 is 02:00 UTC of the next day before the change and 01:00 after it. The keys still name
  // the local day.
  expect(find("series")!.metadata.original).toMatchObject({
    timezone: parameter.replaceAll('"', ""),
    exdate: { "2024-03-02": "2024-03-03T02:00:00.000Z", "2024-03-12": "2024-03-13T01:00:00.000Z" },
  });
});

it("decodes the texts of old calendars", async () => {
  // E9 is "é" in ISO-8859-1. The second line has the encoding without a parameter name. Its "=5C"
  // is a backslash before an "n" and must not turn into a line break. In the description, the "="
  // at the end of the line goes away but the space after it stays, which gives "bis bald".
  const { blocks } = await importFiles({
    "Phone.ics": calendar(
      ...event(
        "SUMMARY;CHARSET=ISO-8859-1;ENCODING=QUOTED-PRINTABLE:Caf=E9",
        "LOCATION;QUOTED-PRINTABLE:C:=5Cnew",
        "DESCRIPTION;ENCODING=QUOTED-PRINTABLE;CHARSET=UTF-8:Gr=C3=BC=C3=9Fe,=0D=0Abis=",
        " bald: um 8 Uhr",
      ),
    ),
  });
  expect(blocks[1]).toMatchObject({
    content: "Café",
    metadata: {
      entity: {
        properties: { title: "Café", location: "C:\\new", description: "Grüße,\nbis bald: um 8 Uhr" },
      },
    },
  });
});

it("keeps the names of events without an id whose title or time was misread before", async () => {
  const dates = ["DTSTART;TZID=Atlantic:20240301T100000", "DTEND;TZID=Atlantic:20240301T110000"];
  // The second calendar has the undecoded title as plain text and no definition of its zone, which
  // is how the first one would look if misread. Both files have one name, since that is part of
  // the ids too.
  const [read, misread] = await Promise.all([
    importFiles({
      "Phone.ics": calendar(
        ...zoneOf("Atlantic", ["-0400", "-0300"]),
        ...event("SUMMARY;ENCODING=QUOTED-PRINTABLE:Caf=C3=A9", ...dates),
      ),
    }),
    importFiles({ "Phone.ics": calendar(...event("SUMMARY:Caf=C3=A9", ...dates)) }),
  ]);
  // The title is shown decoded, while the id still comes from the misread form. Otherwise an
  // update would take the event for a new one.
  expect(read.blocks.map(({ content }) => content)).toEqual(["Phone", "Café"]);
  expect(read.blocks.map(({ source_uid }) => source_uid)).toEqual(
    misread.blocks.map(({ source_uid }) => source_uid),
  );
});

it("keeps the names of events without an id whose file was misread before", async () => {
  const text = calendar(...event("SUMMARY:Jörg: Viel Spaß\x93", "DTSTART:20240301T100000Z"));
  // Latin-1 writes one byte for each character. Read as UTF-8, as in the second import, the bytes
  // of the umlaut, the "ß" and the quotation mark are invalid and turn into replacement
  // characters.
  const bytes = Buffer.from(text, "latin1");
  const [read, misread] = await Promise.all([
    importFiles({ "Old.ics": bytes }),
    importFiles({ "Old.ics": bytes.toString() }),
  ]);
  expect(read.blocks[1]).toMatchObject({
    content: "Jörg: Viel Spaß“",
    source_uid: misread.blocks[1]!.source_uid,
  });
});

it("stores a day as the same day wherever the computer is", async () => {
  // The clocks in Los Angeles change on 10 March 2024. 48 hours after midnight of the 9th it is
  // therefore 01:00 on the 11th there, not midnight, and the end must still be the 11th.
  const trip = event(
    "UID:trip",
    "SUMMARY:Trip",
    "DTSTART;VALUE=DATE:20240309",
    "DURATION:PT48H",
    "RRULE:FREQ=YEARLY",
    "EXDATE;VALUE=DATE:20250309",
  );
  const shorter = event("UID:trip", "RECURRENCE-ID;VALUE=DATE:20260309", "DTSTART;VALUE=DATE:20260310");
  const task = ["BEGIN:VTODO", "UID:task", "DUE;VALUE=DATE:20240110", "END:VTODO"];
  // Sets the zone of the computer and reads the same calendar again. The whole blocks are
  // compared, so the ids must not depend on the zone either.
  const read = async (zone: string) => {
    vi.stubEnv("TZ", zone);
    const { blocks } = await importFiles({
      "Family.ics": calendar(...HOLIDAY, ...trip, ...shorter, ...task),
    });
    return blocks;
  };
  const blocks = await read("Europe/Berlin");
  expect(await read("America/Los_Angeles")).toEqual(blocks);
  const start = Date.UTC(2024, 2, 9);
  const end = Date.UTC(2024, 2, 11);
  expect(JSON.parse(blocks[2]!.additional_dates)).toEqual({ startDate: start, endDate: end });
  expect(blocks[2]!.metadata).toMatchObject({
    entity: { properties: { start_datetime: new Date(start).toISOString() } },
    original: {
      start: new Date(start).toISOString(),
      end: new Date(end).toISOString(),
      exdate: { "2025-03-09": "2025-03-09T00:00:00.000Z" },
      recurrences: { "2026-03-09": { start: "2026-03-10T00:00:00.000Z" } },
    },
  });
});

it("keeps the files of an event once, below it", async () => {
  // The file name has no extension; "Map" becomes "Map.gif" by its type. The second attachment has
  // a name as well, but its value is a link and not a file.
  const picture = `ATTACH;VALUE=BINARY;ENCODING=BASE64;FMTTYPE=image/gif;X-FILENAME=Map:${PIXEL.toString("base64")}`;
  const link = "ATTACH;FILENAME=Agenda:https://a.org/agenda";
  // The series and its moved date carry the same picture, which must be stored once. The "é" in
  // the last event is no Base64 character, so that file can't be decoded.
  const { find, blocks, result, warnings } = await importFiles({
    "Work.ics": calendar(
      ...event("UID:a", "SUMMARY:Choir", "DTSTART:20240301T100000Z", "RRULE:FREQ=DAILY", picture, link),
      ...event("UID:a", "RECURRENCE-ID:20240302T100000Z", "DTSTART:20240302T110000Z", picture),
      ...event("UID:b", "DTSTART:20240301T100000Z", "ATTACH;ENCODING=BASE64:Caf\u00e9"),
    ),
  });
  const files = blocks.filter(({ container }) => container === "a");
  expect(files).toMatchObject([{ content: "Map.gif", metadata: { shape: ["document", "item", "image"] } }]);
  const { original, entity } = find("a")!.metadata;
  expect(entity.properties.has_attachments).toBe(true);
  // The bytes lie in a file of their own and must not stand in the metadata again. The link keeps
  // its place in the list, after the emptied attachment.
  expect(JSON.stringify(original)).not.toContain(PIXEL.toString("base64"));
  expect(original.attach[1]).toMatchObject({ val: "https://a.org/agenda" });
  const resources = [];
  for await (const resource of result.resources!.stream()) resources.push(resource);
  expect(resources.map(({ sourcePath }) => readFileSync(sourcePath))).toEqual([PIXEL]);
  expect(files[0]!.metadata.entity.properties.resource_uri).toBe(`res://${resources[0]!.sha256}.gif`);
  expect(warnings).toMatchObject([{ code: "ICS_ATTACHMENT_ERROR", details: { eventUid: "b" } }]);
});

it("tells nobody that days are stored in another way now, not even when the file has another name", async () => {
  const vault = await createTestVault();
  writeFiles(vault.folder, { "Family.ics": calendar(...HOLIDAY), "Ours.ics": calendar(...HOLIDAY) });
  const first = await importInThread(vault, "ics-calendar", join(vault.folder, "Family.ics"));
  const { db } = vault.client;
  const readDates = () => db.all("SELECT block, date_value FROM block_dates ORDER BY type");
  const dates = readDates();
  // Puts the vault into the state in which days were stored as midnight in Berlin, one hour before
  // midnight UTC in January. The loop below does the same to the metadata, for the start on the
  // 1st and the end on the 2nd.
  db.run("UPDATE block_dates SET date_value = date_value - 3600000");
  const midnights = [1, 2].map((day) => `2024-01-0${day}T00:00:00.000Z`);
  for (const midnight of midnights) {
    const inBerlin = new Date(Date.parse(midnight) - 3_600_000).toISOString();
    db.run("UPDATE block SET metadata = replace(metadata, ?, ?)", midnight, inBerlin);
  }
  // The same events come from a file with another name, into the datastore of the first import.
  const again = await importInThread(
    vault,
    "ics-calendar",
    join(vault.folder, "Ours.ics"),
    first.datastoreGuid,
  );
  // No change is reported, yet the stored dates are right again afterwards.
  expect(again.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  expect(readDates()).toEqual(dates);
});

it("finds a calendar without events again when its file has another name", async () => {
  const vault = await createTestVault();
  // Without events there are no ids of events by which the calendar could be recognised.
  writeFiles(vault.folder, { "Family.ics": calendar(), "Ours.ics": calendar() });
  const first = await importInThread(vault, "ics-calendar", join(vault.folder, "Family.ics"));
  const file = join(vault.folder, "Ours.ics");
  const again = await importInThread(vault, "ics-calendar", file, first.datastoreGuid);
  expect(again.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  // There is still a single calendar, and it has taken the name of the new file.
  const calendars = vault.client.db.all("SELECT content FROM block WHERE is_entry = 1");
  expect(calendars).toEqual([{ content: "Ours" }]);
});

it("keeps the calendars of two people apart whose files have one name, also with a shared event", async () => {
  const vault = await createTestVault();
  // Writes the same text to two places: "basic.ics", where the next owner replaces it, and a
  // folder of the owner's own, from which both can be chosen together later.
  const write = (owner: string, title: string) => {
    const events = [title, "Party"].map((each) =>
      event(`UID:${each}`, `SUMMARY:${each}`, "DTSTART:20240101T100000Z"),
    );
    const text = calendar(`X-WR-CALNAME:${owner}`, ...events.flat());
    writeFiles(vault.folder, { "basic.ics": text, [`${owner}/basic.ics`]: text });
  };
  const update = (names: readonly string[], id?: string) =>
    importInThread(
      vault,
      "ics-calendar",
      names.map((name) => join(vault.folder, name)),
      id,
    );
  write("Ann", "Dentist");
  const { datastoreGuid } = await update(["basic.ics"]);
  write("Bob", "Board");
  await update(["basic.ics"], datastoreGuid);
  // Both calendars are already there, so nothing may change, although the paths are new and Bob
  // now comes before Ann.
  const { statistics } = await update(["Bob/basic.ics", "Ann/basic.ics"], datastoreGuid);
  expect(statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  const entries = vault.client.db.all<{ content: string }>("SELECT content FROM block ORDER BY _id");
  // The ids in the database grow as blocks are added, so this is the order of the imports. "Party"
  // has one UID but stands once in each calendar, and the second "basic" is told apart by its
  // owner.
  expect(entries.map(({ content }) => content)).toEqual([
    "basic",
    "Dentist",
    "Party",
    "basic (Bob)",
    "Board",
    "Party",
  ]);
});

it.each([
  [
    "a further one",
    ["18", "04", "11"],
    [
      ["board::2024-03-04", "Board 04", "new"],
      ["board::2024-03-11", "Board 11", "kept"],
      ["board::2024-03-18", "Board 18", "kept"],
    ],
  ],
  [
    "another one instead of the first",
    ["18", "25"],
    [
      ["board::2024-03-11", "Board 11", "kept"],
      ["board::2024-03-18", "Board 18", "kept"],
      ["board::2024-03-25", "Board 25", "new"],
    ],
  ],
  [
    "their series",
    ["18", "", "11"],
    [
      ["board", "Board", "new"],
      ["board::2024-03-11", "Board 11", "kept"],
      ["board::2024-03-18", "Board 18", "kept"],
    ],
  ],
])("keeps single dates apart that come without their series, then brings %s", async (_, days, expected) => {
  const vault = await createTestVault();
  const file = join(vault.folder, "Work.ics");
  // An empty day gives the series itself, which starts on the 4th. The replaced time of 00:30 in
  // Berlin is 23:30 UTC of the day before, so an id made from the UTC day would be one day off.
  const meeting = (day: string) =>
    event(
      "UID:board",
      `SUMMARY:${`Board ${day}`.trim()}`,
      `DTSTART;TZID=Europe/Berlin:202403${day || "04"}T100000`,
      day ? `RECURRENCE-ID;TZID=Europe/Berlin:202403${day}T003000` : "RRULE:FREQ=WEEKLY",
    );
  const importDates = async (dates: readonly string[], datastoreId?: string) => {
    writeFiles(vault.folder, { "Work.ics": calendar(...ZONE, ...dates.flatMap(meeting)) });
    const { datastoreGuid } = await importInThread(vault, "ics-calendar", file, datastoreId);
    const sql = "SELECT source_uid, content, _id FROM block WHERE container IS NOT NULL ORDER BY content";
    return {
      datastoreGuid,
      rows: vault.client.db.all<{ _id: number; source_uid: string; content: string }>(sql),
    };
  };
  const { datastoreGuid, rows: first } = await importDates(["11", "18"]);
  expect(first).toMatchObject([
    { source_uid: "board::2024-03-11", content: "Board 11" },
    { source_uid: "board::2024-03-18", content: "Board 18" },
  ]);
  // A date that is missing from the second file keeps its block: the 11th remains although only
  // the 18th and 25th are given.
  const { rows } = await importDates(days, datastoreGuid);
  // The row's own id shows whether a block is the same one as before. Equal `source_uid` values
  // alone would not reveal that it was deleted and added again.
  const known = new Set(first.map(({ _id }) => _id));
  expect(
    rows.map(({ _id, source_uid, content }) => [source_uid, content, known.has(_id) ? "kept" : "new"]),
  ).toEqual(expected);
});

it("finds nothing new in a calendar the next time, and refuses a damaged one", async () => {
  const vault = await createTestVault();
  const file = join(vault.folder, "Work.ics");
  writeFiles(vault.folder, { "Work.ics": calendar(...ZONE, ...WEEKLY, ...HOLIDAY) });
  const first = await importInThread(vault, "ics-calendar", file);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 3 });
  // The original is removed after copying, so the calendar must be found again by its content and
  // name, not by its path.
  const copy = join(vault.folder, "copy", "Work.ics");
  cpSync(file, copy);
  rmSync(file);
  const again = await importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  const unchanged = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };
  expect(again.statistics.activity).toMatchObject({ ...unchanged, blocksUnchanged: 3 });

  // Moves the start by one week and leaves the rest as it is, so exactly one block may count as
  // modified.
  const later = WEEKLY.map((line) => line.replace("20240301T", "20240308T"));
  writeFiles(vault.folder, { "copy/Work.ics": calendar(...ZONE, ...later, ...HOLIDAY) });
  const moved = await importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  expect(moved.statistics.activity).toMatchObject({ ...unchanged, blocksModified: 1 });
  const starts = `SELECT date_value FROM block_dates AS date JOIN block_date_types AS kind ON kind._id = date.type
    WHERE kind.type = 'startDate' ORDER BY date_value DESC LIMIT 1`;
  // The latest start is now 8 March, 10:00 in Berlin, which is 09:00 UTC.
  expect(vault.client.db.get(starts)).toEqual({ date_value: Date.UTC(2024, 2, 8, 9) });

  // An empty file must make the import fail. If it passed for an empty calendar, the events in the
  // vault could be taken for deleted.
  writeFiles(vault.folder, { "copy/Work.ics": "" });
  const damaged = importInThread(vault, "ics-calendar", copy, first.datastoreGuid);
  await expect(damaged).rejects.toThrow("None of the chosen files");
});

it("reads times without a zone where the calendar was read first", async () => {
  const vault = await createTestVault();
  // Summer time begins in Berlin on 31 March 2024, between the start and the excluded date. 18:30
  // is thus 17:30 UTC on 28 March but 16:30 UTC on 4 April, so one offset for the whole series
  // would not do.
  const weekly = event("UID:choir", "DTSTART:20240328T183000", "RRULE:FREQ=WEEKLY", "EXDATE:20240404T183000");
  const utc = event("SUMMARY:Call", "DTSTART:20240401T100000Z");
  const meals = ["Tea", "Dinner"].flatMap((title, index) =>
    event(`UID:${title}`, `DTSTART:20240${index + 7}01T100000`),
  );
  writeFiles(vault.folder, { "Home.ics": calendar(...meals, ...weekly, ...utc) });
  const path = join(vault.folder, "Home.ics");
  const { datastoreGuid } = await importInThread(vault, "ics-calendar", path);
  // The computer has come from there.
  const home = "UPDATE block SET metadata = json_set(metadata, '$.processed_data.homeZone', 'Europe/Berlin')";
  // Only the calendar's block, the one without a container, holds the zone in which its times were
  // first read.
  vault.client.db.run(`${home} WHERE container IS NULL`);
  const times = () =>
    vault.client.db
      .all<{ start: string }>(
        `SELECT concat_ws(' ', metadata ->> '$.original.start', metadata ->> '$.original.exdate.2024-04-04') AS start
         FROM block WHERE container IS NOT NULL ORDER BY sequence`,
      )
      .map(({ start }) => start);
  // The second round shows that the first update kept the home zone in the vault. The call is
  // written in UTC and stays at 10:00, while the meals at 10:00 in summer become 08:00 UTC.
  for (const _ of ["the first update", "a second one"]) {
    await importInThread(vault, "ics-calendar", path, datastoreGuid);
    expect(times()).toEqual([
      "2024-03-28T17:30:00.000Z 2024-04-04T16:30:00.000Z",
      "2024-04-01T10:00:00.000Z",
      "2024-07-01T08:00:00.000Z",
      "2024-08-01T08:00:00.000Z",
    ]);
  }
});
