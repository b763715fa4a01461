import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import type { CalendarEvent } from "./calendar-records.ts";
import { EventUids } from "./event-uids.ts";

const meeting = (title: string, ...lines: readonly string[]) =>
  ["BEGIN:VEVENT", "UID:board", `SUMMARY:${title}`, "DTSTART:20240304T100000Z", ...lines, "END:VEVENT"].join(
    "\n",
  );
const dateOn = (day: string) => meeting(`Board ${day}`, `RECURRENCE-ID:202403${day}T100000Z`);

it.each([
  ["its first date", ["12", "11"], ["mum::2024-12-11", "mum"]],
  ["another one, if that is gone", ["10", "11"], ["mum", "mum::2024-12-12"]],
])("leaves an entry that held several dates to %s", (_, held, names) => {
  const events = ["11", "12"].map(
    (day): CalendarEvent => ({
      uid: "mum",
      recurrenceid: new Date(`2024-12-${day}`) as NonNullable<CalendarEvent["recurrenceid"]>,
    }),
  );
  const dates = held.map((day) => ({ recurrenceid: `2024-12-${day}T00:00:00.000Z` }));
  const metadataOf = () => ({ original: { ...dates[0], recurrences: { ...dates } } });
  const knownBlocks = { find: () => undefined, metadataOf } as Partial<KnownBlocks> as KnownBlocks;
  const uids = new EventUids({ calendarUid: "c", events, namedAs: new Map(), isOnlyFile: true, knownBlocks });
  expect(events.map((event) => uids.buildEventSourceUid(event))).toEqual(names);
});

it("folds single dates into their series when the one that had its name is gone", async () => {
  const vault = await createTestVault();
  const file = join(vault.folder, "Work.ics");
  let source: string | undefined;
  for (const events of [
    [dateOn("11"), dateOn("18")],
    [dateOn("18")],
    [meeting("Strategy", "RRULE:FREQ=WEEKLY")],
  ]) {
    writeFileSync(file, ["BEGIN:VCALENDAR", "VERSION:2.0", ...events, "END:VCALENDAR", ""].join("\n"));
    source = (await importInThread(vault, "ics-calendar", file, source)).datastoreGuid;
  }
  expect(vault.client.db.all("SELECT content FROM block ORDER BY _id")).toEqual([
    { content: "Work" },
    { content: "Strategy" },
  ]);
});
