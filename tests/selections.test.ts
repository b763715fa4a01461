/*
 * Works with selections of several things at once: images of a source, notes in a tree, paragraphs
 * of a note and whole sources. Each part first selects with held keys or Control+A and then acts
 * on the selection through a menu or the clipboard. The first source is deleted halfway, so the
 * later lists hold only Tea and Jam, and the counts in the messages rely on that.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("Several files are saved and several imports taken back at once, and a source that goes leaves the list of the others", {
  timeout: 120_000,
}, async () => {
  const folder = tempFolder();
  const copies = join(folder, "copies");
  mkdirSync(copies);
  const dialogs = join(folder, "dialogs.json");
  // Answers the folder dialog by its title, so that nobody has to operate a native window.
  writeFileSync(dialogs, JSON.stringify({ "Select Folder": [copies] }));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  // The key stays down during the click, which makes the click extend or toggle a selection
  // instead of opening what it hits.
  const clickWith = async (key: "Control" | "Shift", role: string, name: RegExp) => {
    await ada.page.keyboard.down(key);
    await ada.click(role, name);
    await ada.page.keyboard.up(key);
  };

  // Files of the same content would be one.
  const draw = (name: string) => `<svg xmlns="http://www.w3.org/2000/svg"><title>${name}</title></svg>`;
  const names = ["a.svg", "b.svg", "c.svg"];
  await importNotes(ada, "Garden", {
    "Roses.md": names.map((name) => `![](${name})`).join("\n\n"),
    ...Object.fromEntries(names.map((name) => [name, draw(name)])),
  });
  await ada.click("link", /^Garden/, "right");
  await ada.click("menuitem", "About");
  await clickWith("Control", "button", /^a\.svg/);
  // Control picks a.svg and Shift extends to b.svg, so c.svg stays out and two of three are saved.
  await clickWith("Shift", "button", /^b\.svg/);
  await ada.click("button", "What to do with them");
  await ada.click("menuitem", "Save copies…");
  await ada.read("Saved 2 copies");
  // Sorted before comparing, since the order in which a folder lists its files is not to be relied
  // on.
  await until(() => readdirSync(copies).sort().join() === "a.svg,b.svg");

  await ada.click("button", "More for this source");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete source");
  await ada.read("No sources yet");

  // Long enough that its end has to be scrolled to, which the copy and the selection below both
  // have to cope with.
  const verses = Array.from({ length: 100 }, (_, index) => `Verse ${index + 1}`);
  await importNotes(ada, "Tea", { "Tea.md": verses.join("\n\n") });
  await importNotes(ada, "Jam", { "Jam.md": "Jam is ready" });
  await ada.click("link", "Browse");
  await ada.find("treeitem", /^Jam/);
  await ada.click("treeitem", /^Tea/);
  await ada.press("Control+A", "Shift+F10");
  await ada.click("menuitem", "Add to a collection");
  await ada.read("Add 2 notes to a collection");
  await ada.press("Escape");
  // Moves the focus from the tree into the text, so that Control+A now takes the paragraphs and no
  // longer the two notes.
  await ada.click("heading", "Tea");
  await ada.press("Control+A", "Control+C");
  await ada.read("Copied the text");
  const copied = await ada.page.evaluate(() => navigator.clipboard.readText());
  // Splitting at runs of line breaks leaves 101 parts, the heading and 100 verses, however many
  // breaks stand between them.
  expect(copied.split(/\n+/)).toEqual(["Tea", ...verses]);
  // The selector matches parts of a text, so “Verse 20” would match as well, but the first match
  // in the document is taken.
  const verse = await ada.page.$("[aria-label=Text] ::-p-text(Verse 2)");
  await verse!.click({ count: 3 });
  await ada.press("End");
  await ada.see("Verse 100");
  // Scrolling to the end must not lose the selection, even though its paragraph is far out of view
  // by then.
  expect(await ada.page.evaluate(() => String(getSelection()).trim())).toBe("Verse 2");

  await ada.click("link", "Sources");
  await ada.click("checkbox", "Select Tea");
  await ada.read("1 source selected");
  await ada.click("link", "Imports");
  await clickWith("Control", "link", /^Jam$/);
  await ada.press("Control+A");
  await ada.click("button", "What to do with them");
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete 2 sources");
  await ada.read("Deleted 2 sources");
});
