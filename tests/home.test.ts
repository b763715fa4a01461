import { join } from "node:path";
import { expect } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { importNotes } from "./support/import-notes.ts";
import type { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";

const listRows = (ada: Person, tile: string): Promise<readonly string[]> =>
  ada.page.$$eval(`section[aria-label="${tile}"] li`, (rows) => rows.map((row) => row.textContent ?? ""));

itForAda(
  "Home leads back to what was read, written and not sent yet",
  { timeout: 120_000 },
  async ({ ada }) => {
    await importNotes(ada, "Garden notes", { "bees.md": "The honey of this year is dark." });
    const papers = join(tempFolder(), "Papers");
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
    await ada.press("Escape");

    await ada.click("link", /^bees/);
    await ada.see("The honey of this year is dark.");
    await ada.press("Control+2");
    await ada.fill("Message", "When do bees");
    await ada.press("Control+1");
    await ada.find("link", /When do bees$/);
    expect(await listRows(ada, "Go on")).toEqual([
      expect.stringMatching(/^bees/),
      expect.stringMatching(/When do bees$/),
    ]);
    await ada.page.reload();
    await ada.click("link", /When do bees$/);
    await ada.find("textbox", "Message");
    expect((await ada.examine("textbox", "Message"))?.value).toBe("When do bees");
  },
);
