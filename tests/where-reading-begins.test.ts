/*
 * Imports a chat of 900 messages and a calendar of 400 events, and checks where the view stands
 * when each is opened. The chat is also scrolled back step by step, to see that no stretch is left
 * out while earlier messages are fetched.
 */
import { join } from "node:path";
import { expect } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";
import { until } from "./support/until.ts";

itForAda(
  "A long chat opens at its latest message, a calendar at its next event",
  async ({ application, ada }) => {
    const folder = join(application.userDataFolder, "LongChat");
    // Messages lie a minute apart, so the last, with index 899, is “Verse 900”. The repeated words
    // make each one tall, so that few fit into the window.
    const messages = Array.from({ length: 900 }, (_, index) => ({
      id: index + 1,
      type: "message",
      date_unixtime: String(1_714_557_600 + index * 60),
      from: "Ann",
      from_id: "user1",
      text: `Verse ${index + 1}${" and the river runs on".repeat(20)}`,
    }));
    writeFiles(folder, { "result.json": { name: "Poems", type: "private_group", id: 6, messages } });
    await beginImport(ada, "telegram");
    await ada.drop(folder);
    await ada.click("button", "Import");
    await ada.read("Added 1 chat");
    await ada.press("Control+3");
    await ada.click("treeitem", /^Groups/);
    // Opens the branch, so that the chat beneath it can be clicked.
    await ada.press("ArrowRight");
    await ada.click("treeitem", /^Poems/);
    await ada.see("Verse 900");

    // Whoever scrolls back passes by no message, whatever is fetched meanwhile.
    const listVerses = () =>
      ada.page.$$eval("[data-block]", (rows) =>
        rows
          .filter((row) => row.checkVisibility() && row.getBoundingClientRect().bottom > 0)
          .filter((row) => row.getBoundingClientRect().top < innerHeight)
          .flatMap((row) => Number(/Verse (\d+)/.exec(row.textContent)?.[1] ?? [])),
      );
    // The wheel turns whatever lies under the mouse, so it is moved over the messages first.
    await (await ada.page.$("::-p-text(Verse 900)"))!.hover();
    // Holds the topmost visible verse and goes on until it is 740 or earlier, far enough back to
    // pass many screens.
    for (let [first] = await listVerses(); first! > 740; ) {
      await ada.page.mouse.wheel({ deltaY: -400 });
      await until(async () => (await listVerses())[0]! < first!);
      // The lowest verse in view is compared with the former top one. If that was 880, the lowest
      // must now be 871 or later; anything earlier means that verses were jumped over.
      const verses = await listVerses();
      // The window may still be moving, but leaps over nothing.
      expect(first! - verses.at(-1)!).toBeLessThan(10);
      [first] = verses;
    }

    const events = Array.from({ length: 400 }, (_, index) => {
      // Events lie two days apart around the present: index 299 was a day ago, index 300 comes in
      // a day. So the next one is 300 whenever this runs.
      const start = new Date(Date.now() + (index - 299.5) * 48 * 60 * 60 * 1000);
      // Turns 2024-05-01T10:00:00.000Z into 20240501T100000Z, the form that a calendar file uses.
      const time = start.toISOString().replaceAll(/[-:]|\.\d+/g, "");
      return ["BEGIN:VEVENT", `UID:${index}`, `SUMMARY:Rehearsal ${index}`, `DTSTART:${time}`, "END:VEVENT"];
    });
    const lines = ["BEGIN:VCALENDAR", "VERSION:2.0", ...events.flat(), "END:VCALENDAR", ""];
    writeFiles(application.userDataFolder, { "Rehearsals.ics": lines.join("\r\n") });
    await beginImport(ada, "ics-calendar");
    await ada.drop(join(application.userDataFolder, "Rehearsals.ics"));
    await ada.click("button", "Import");
    await ada.read("Added 400 events");
    await ada.press("Control+3");
    await ada.read("400 events, ");
    await ada.click("treeitem", /^Rehearsals/);
    await ada.see("Rehearsal 300");
  },
);
