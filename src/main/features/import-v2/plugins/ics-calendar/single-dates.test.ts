import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";

const meeting = (title: string, ...lines: readonly string[]) =>
  ["BEGIN:VEVENT", "UID:board", `SUMMARY:${title}`, "DTSTART:20240304T100000Z", ...lines, "END:VEVENT"].join(
    "\n",
  );
const dateOn = (day: string) => meeting(`Board ${day}`, `RECURRENCE-ID:202403${day}T100000Z`);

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
