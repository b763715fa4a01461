/*
 * Uses Home as the way back to recent things: a document that was opened, a message begun but not
 * sent, and a conversation that can be renamed or deleted from its menu. The first test fills two
 * sources, leaves Home and returns, then reloads the page to see what is remembered. The second
 * works on one conversation and also follows the keyboard focus. Control+1 leads to Home and
 * Control+2 to the place where messages are written.
 */
import { join } from "node:path";
import { expect } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { importNotes } from "./support/import-notes.ts";
import type { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * Reads the rows as they are at that moment, without waiting. Callers first find a link that has
 * to be among them.
 */
const listRows = (ada: Person, tile: string): Promise<readonly string[]> =>
  ada.page.$$eval(`section[aria-label="${tile}"] li`, (rows) => rows.map((row) => row.textContent ?? ""));

itForAda(
  "Home leads back to what was read, written and not sent yet",
  { timeout: 120_000 },
  async ({ ada }) => {
    await importNotes(ada, "Garden notes", { "bees.md": "The honey of this year is dark." });
    const papers = join(tempFolder(), "Papers");
    // A table named like a scan, imported after the note. The list below must still hold the note
    // alone, although the table is newer.
    writeFiles(papers, { "scan-0001.csv": "1,2" });
    await beginImport(ada, "filesystem");
    await ada.find("heading", /^Import from/);
    await ada.drop(papers);
    await ada.click("button", "Import");
    await ada.read("Added 1 file");
    await ada.press("Control+1");
    await ada.find("link", /^bees/);
    expect(await listRows(ada, "Latest in your vault")).toEqual([expect.stringMatching(/^bees/)]);
    await ada.click("link", /^bees/, "right");
    await ada.find("menuitem", "Add to a collection");
    // Closes the menu, which would otherwise lie over the link clicked next.
    await ada.press("Escape");

    await ada.click("link", /^bees/);
    await ada.see("The honey of this year is dark.");
    await ada.press("Control+2");
    // Fills the field without sending, so that Home has a draft to lead back to.
    await ada.fill("Message", "When do bees");
    await ada.press("Control+1");
    await ada.find("link", /When do bees$/);
    expect(await listRows(ada, "Go on")).toEqual([
      expect.stringMatching(/^bees/),
      expect.stringMatching(/When do bees$/),
    ]);
    // Sets the position only when given one, and answers with the position either way.
    const scroll = (top?: number) =>
      ada.page.$eval(
        "main [data-scrolls]",
        (part, to) => {
          if (to !== undefined) part.scrollTop = to;
          return part.scrollTop;
        },
        top,
      );
    // The browser limits the position to what can be scrolled, so getting 200 back also proves
    // that the page is long enough for the check after the reload.
    expect(await scroll(200)).toBe(200);
    await ada.page.reload();
    await ada.find("link", /When do bees$/);
    expect(await scroll()).toBe(0);
    await ada.click("link", /When do bees$/);
    await ada.find("textbox", "Message");
    // The draft was typed before the reload, so it has to come from storage and not from the
    // page's memory.
    expect((await ada.examine("textbox", "Message"))?.value).toBe("When do bees");
  },
);

itForAda("A conversation is renamed and deleted from Home, without opening it", async ({ ada }) => {
  await ask(ada.page, AgentIpcChannel.CREATE_THREAD, { title: "Bees" });
  // The conversation was made behind the page's back, so Home is left and opened again to list it.
  await ada.press("Control+2", "Control+1");
  await ada.click("link", /^Bees/, "right");
  await ada.click("menuitem", "Rename");
  await ada.find("dialog", /./);
  await ada.press("Escape");
  const focused = () => ada.page.evaluate(() => document.activeElement?.textContent);
  // Polled because the focus returns only after the dialog has closed.
  await expect.poll(focused).toMatch(/^Bees/);
  // Opens the menu of whatever has the focus, so this step works only if the focus really came
  // back to the conversation.
  await ada.press("Shift+F10");
  await ada.click("menuitem", "Rename");
  await ada.fill("Name", "Wasps");
  await ada.press("Enter");
  await ada.click("link", /^Wasps/, "right");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete conversation");
  await expect.poll(() => ada.examine("link", /^Wasps/)).toBeUndefined();
});
