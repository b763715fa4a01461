/*
 * Follows one person from the first start through import, reading, search and renaming to the
 * deletion of their chats. The texts, titles and counts it looks for come from the ChatGPT export
 * that it writes at the beginning. The application runs twice on the same user data folder, so
 * search, renaming and deletion in the second run work on what the first has stored.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { Person } from "./support/person.ts";
import { startApplication } from "./support/start.ts";

it("A person brings in their chats, reads, finds and deletes them", { timeout: 120_000 }, async () => {
  const folder = tempFolder();
  const exported = join(folder, "export");
  const dialogs = join(folder, "dialogs.json");
  writeChatGptExport(exported);
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [exported] }));
  const first = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  let ada = new Person(await first.mainPage());

  await ada.fill("What should we call you?", "Ada");
  await ada.click("button", "Continue");
  await ada.find("heading", "Your vault");
  await ada.fill("Name", "Ada’s life");
  await ada.click("button", "Continue");
  await ada.click("button", "Import something");
  await ada.click("link", /^ChatGPT/);

  await ada.click("button", "Choose folder");
  // The watch begins before the click and is awaited after it, since a message that comes and goes
  // quickly could be missed by a later look.
  const arrival = ada.watch("Import of “ChatGPT”");
  await ada.click("button", "Import");
  await arrival;
  // Three conversations with contents of their own and four of small talk make 7; the file is the
  // picture of the loaf.
  await ada.read("Added 7 conversations and 1 file");

  await ada.click("link", "Home");
  await ada.find("heading", "Ada’s life");
  await ada.read("7 conversations from 1 source");

  await ada.click("link", "Browse");
  await ada.click("treeitem", /^Better sleep/);
  await ada.read("Tell me about this: Better sleep");
  await ada.click("treeitem", /^Bread that collapses/);
  await ada.read("return 10 * 0.9 ** (celsius - 17)");
  // This question has two answers. The one kept last is shown first, and “Previous answer” leads
  // to the earlier one.
  await ada.read("Twice a day while it is warm.");
  await ada.click("button", "Previous answer");
  await ada.read("Once a day, by weight.");
  await ada.click("button", "Next answer");
  // Asking for the fraction inside the paragraph waits until the formula is drawn. The Arabic text
  // has to begin at the right edge, with less than one pixel to spare.
  const praise = (await ada.page.waitForSelector("p:has(.mfrac)::-p-text(خبز جيد)"))!;
  expect(await praise.evaluate(distanceFromRight)).toBeLessThan(1);
  await ada.click("button", "Show");
  const photo = await (await ada.find("button", "Show loaf.png large")).waitForSelector("img");
  // An image that hasn't loaded has a natural width of 0, and this one is a single point wide, so
  // 1 proves that it was decoded.
  await expect.poll(() => photo!.evaluate((image) => image.naturalWidth)).toBe(1);

  await ada.page.close({ runBeforeUnload: true });
  // An exit code of 0 means an orderly end; a killed process would give the name of its signal
  // here.
  expect(await first.ended, first.output).toBe(0);
  const second = startApplication({ userDataFolder: first.userDataFolder });
  ada = new Person(await second.mainPage());

  await ada.press("Control+K");
  await ada.find("combobox", "Search and commands");
  // The words stand the other way round in the sentence that is to be found, which belongs to
  // night 26 of 40.
  await ada.type("sheep counted");
  await ada.click("option", /counted ships/);
  await ada.see("The keeper counted ships the way others count sheep.");

  await ada.click("link", /^ChatGPT/, "right");
  await ada.click("menuitem", "Rename");
  await ada.fill("Name", "Old chats");
  await ada.click("button", "Rename");
  await ada.click("link", /^Old chats/, "right");
  await ada.click("menuitem", "About");
  await ada.click("button", "More for this source");
  await ada.click("menuitem", "Delete");
  const deletion = ada.watch("Deleting");
  await ada.click("button", "Delete source");
  await deletion;
  await ada.read("Deleted “Old chats”");
  await ada.read("No sources yet");

  await ada.press("Control+K");
  await ada.find("combobox", "Search and commands");
  // The same words had a hit before, so finding nothing shows that the deletion has reached the
  // search too.
  await ada.type("sheep counted");
  await ada.press("Control+Enter");
  await ada.read("Nothing found");
  await ada.click("link", "Home");
  await ada.read("Bring in your first records");
});

/** How far from its right side a paragraph begins. */
function distanceFromRight(paragraph: Element): number {
  // The range measures the drawn text, while the paragraph's own box can be wider. With right
  // edges at 800 and 799.5 the result is 0.5. The function runs inside the page, so it can't use
  // anything else from this module.
  const text = document.createRange();
  text.selectNodeContents(paragraph.firstChild!);
  return paragraph.getBoundingClientRect().right - text.getBoundingClientRect().right;
}
