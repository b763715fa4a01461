/*
 * Gathers entries of the vault into collections, orders them, packs them for AI programs and
 * archives them, both for a few entries and for very many. The helpers move the window by its
 * address, import chats and read the list as it is shown; the tests chain them with clicks and
 * keys. Each test counts on the entries and collections that its earlier steps made, so their
 * order matters.
 */
import { join } from "node:path";
import { expect } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginChatGptImport, beginImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import type { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";
import { until } from "./support/until.ts";

/**
 * Imports with thousands of entries need this long.
 */
const PATIENCE = { timeout: 180_000 };

/**
 * Changes just the part behind the hash, so the application goes to the place without being loaded
 * anew.
 */
const goTo = ({ page }: Person, place: string) =>
  page.evaluate((hash) => {
    window.location.hash = hash;
  }, place);

/**
 * Reads the titles from the page itself, in the order in which they are shown.
 */
const listEntries = ({ page }: Person) =>
  page.$$eval("[role=listbox] [role=option] span[title]", (titles) =>
    titles.map(({ textContent }) => textContent),
  );

/**
 * Waits for the exact order. When time runs out, the error is swallowed on purpose, so that the
 * comparison after it fails instead and shows both lists.
 */
async function untilListed(ada: Person, ...expected: string[]): Promise<void> {
  await until(async () => (await listEntries(ada)).join() === expected.join()).catch(() => undefined);
  expect(await listEntries(ada)).toEqual(expected);
}

/** For what takes longer than people wait without doing something else. */
const untilRead = ({ page }: Person, text: string) =>
  until(() => page.evaluate((wanted) => document.body.textContent!.includes(wanted), text), 90_000);

/**
 * The export has some fixed chats, and the count says how many further ones come with them.
 * Returns once the import is reported as done.
 */
async function importChats(ada: Person, furtherCount: number): Promise<void> {
  const folder = join(tempFolder(), "export");
  writeChatGptExport(folder, furtherCount);
  await beginChatGptImport(ada);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await untilRead(ada, "Added");
}

/**
 * Needs an open menu for the entries in question. Enter takes the collection that matches what was
 * typed, or makes one of that name.
 */
async function addTo(ada: Person, collection: string): Promise<void> {
  await ada.click("menuitem", "Add to a collection");
  await ada.find("combobox", "Find or name a collection");
  await ada.type(collection);
  await ada.press("Enter");
}

itForAda("A person gathers entries, orders them, and prepares them for an AI", PATIENCE, async ({ ada }) => {
  await importChats(ada, 3);
  await goTo(ada, "#/browse?filter=Better");
  await ada.click("treeitem", /Better sleep/, "right");
  await addTo(ada, "Reading");
  await ada.find("link", /^Reading/);
  await goTo(ada, "#/browse?filter=Lisbon");
  await ada.click("treeitem", /Four days in Lisbon/, "right");
  // Part of the name, in lower case, must find "Reading" rather than make a second collection.
  await addTo(ada, "read");
  await goTo(ada, "#/search?q=ships");
  // Opens the menu for the search result as a whole, so the entry comes in without being picked by
  // hand.
  await ada.click("button", "With all that was found");
  await addTo(ada, "read");
  await ada.click("link", /^Reading/);
  const sleep = "Better sleep";
  const lisbon = "Four days in Lisbon";
  const keeper = "The lighthouse keeper";
  await untilListed(ada, sleep, lisbon, keeper);

  await (await ada.find("listbox", "Entries")).focus();
  // Home goes to the first entry, and Alt+End moves it to the last place: sleep, Lisbon, keeper
  // becomes Lisbon, keeper, sleep.
  await ada.press("Home", "Alt+End");
  await untilListed(ada, lisbon, keeper, sleep);
  // The moved entry still has the focus, so this takes out "Better sleep", now the last one.
  await ada.press("Delete");
  await untilListed(ada, lisbon, keeper);
  await ada.click("button", "Undo");
  // Undo has to bring the entry back to its place at the end, not just back into the collection.
  await untilListed(ada, lisbon, keeper, sleep);
  // The order must have been stored, not merely kept by the window.
  await ada.page.reload();
  await untilListed(ada, lisbon, keeper, sleep);
  await ada.click("option", /counted ships/);
  await ada.see("What happens in night 26?");

  await ada.click("button", "More for this collection");
  await ada.click("menuitem", "Pack for an AI program");
  await ada.read("Fits every model");
  await ada.click("button", "Pack");
  await ada.click("button", "Open");
  await ada.read("Tell me about this: Four days in Lisbon");
  await ada.read("The keeper counted ships the way others count sheep.");
  await ada.click("button", "More");
  // The package bears the name of the collection, so the message says "Reading" although the
  // package is what was deleted.
  await ada.click("menuitem", "Delete");
  await ada.click("button", "Delete package");
  await ada.read("Deleted “Reading”");

  await goTo(ada, "#/browse?filter=Further");
  await ada.find("treeitem", /^Further talk/);
  await (await ada.find("tree", "Entries")).focus();
  // Home and two steps with Shift mark three rows, and Shift+F10 opens the menu for them all.
  // Hence the 3 conversations in the message.
  await ada.press("Home", "Shift+ArrowDown", "Shift+ArrowDown", "Shift+F10");
  await addTo(ada, "Talks");
  await ada.read("Added 3 conversations to “Talks”");
});

itForAda("A collection of ten thousand entries stays quick", PATIENCE, async ({ ada }) => {
  // With their parts, more than ten thousand rows.
  await importChats(ada, 2000);
  await goTo(ada, "#/browse?view=table&rows=all");
  await ada.read("What happens in night 40?");
  await (await ada.find("grid", "Entries")).focus();
  // Marks all rows and opens their menu by keyboard, so that a single action has to carry the
  // whole load.
  await ada.press("Control+A", "Shift+F10");
  await addTo(ada, "Everything");
  await untilRead(ada, "entries to “Everything”");
  await ada.click("button", "Show");
  await (await ada.find("listbox", "Entries")).focus();
  // Jumps to the very last entry and opens it, which a long list must manage without being
  // scrolled through.
  await ada.press("End", "Enter");
  await ada.find("button", "Find in this document");
  await ada.press("Escape");
  await ada.click("button", "More for this collection");
  await ada.click("menuitem", "Pack for an AI program");
  // The collection goes beyond what a package may hold. The dialog has to say so, and is then left
  // without packing.
  await untilRead(ada, "a package holds 1,000 passages");
  await ada.click("button", "Cancel");

  await ada.click("link", /^Everything/, "right");
  await ada.click("menuitem", "Delete");
  await ada.read("entries stay in your vault");
  await ada.click("button", "Delete collection");
  await ada.read("Deleted “Everything”");
});

itForAda(
  "Of two notes with the same name in two folders, the chosen one is packed, gathered and missed",
  PATIENCE,
  async ({ ada }) => {
    const folder = tempFolder();
    // Imports one of the folders and opens its source. The heading is awaited first, so that the
    // folder is dropped on the page that takes it.
    const importNotes = async (name: string) => {
      await beginImport(ada, "markdown");
      await ada.find("heading", /^Import from/);
      await ada.drop(join(folder, name));
      // By now there is a source of notes from Harbour. Without this choice, Mountain would not be
      // sure to become a source of its own.
      if (name === "Mountain") await ada.click("radio", /new source/);
      await ada.click("button", "Import");
      await ada.click("link", new RegExp(`^${name}`));
    };
    for (const name of ["Harbour", "Mountain"]) {
      // Both notes are called Readme.md and differ in one word, so their text tells which one was
      // taken.
      writeFiles(join(folder, name), { "Readme.md": `A walk to the ${name.toLowerCase()}.` });
      await importNotes(name);
    }
    const choose = async (name: string, what: string) => {
      // Without the notices of what was done before, which have an "Open" of their own.
      await ada.page.reload();
      await goTo(ada, `#/browse?filter=${name}`);
      await ada.click("treeitem", /^Readme/, "right");
      await ada.click("menuitem", what);
    };
    // In lower case, as the word stands in the notes; the same word serves as filter and as the
    // text expected in the package.
    for (const name of ["harbour", "mountain"]) {
      await choose(name, "Pack for an AI program");
      await ada.click("button", "Pack");
      await ada.click("button", "Open");
      await ada.read(`A walk to the ${name}.`);
    }
    const gather = async (name: string) => {
      await choose(name, "Add to a collection");
      await ada.find("combobox", "Find or name a collection");
      await ada.type("Walks");
      await ada.press("Enter");
    };
    // The mountain's note comes first and makes the collection, so the harbour's note is the one
    // that meets the equal name.
    await gather("mountain");
    await ada.read("Added 1 entry to “Walks”");
    await gather("harbour");
    await ada.read("“Mountain” has an entry of the same name");

    await ada.click("link", /^Walks/);
    await ada.click("option", /^Readme/);
    await ada.see("A walk to the mountain.");
    await ada.click("link", /^Mountain/, "right");
    await ada.click("menuitem", "Delete");
    // Deletes the source but not the collection, which has to keep a place for the missing entry
    // and say that it is gone.
    await ada.click("button", "Delete source");
    await ada.read("1 entry has vanished from your vault.");
    await ada.read("Not in your vault any more");
    // The same note comes back by a new import. The collection is then asked to take it in again,
    // and must find the mountain's note, not the harbour's of the same name.
    await importNotes("Mountain");
    await ada.click("link", /^Walks/);
    await ada.click("button", "Add again");
    await ada.click("option", /^Readme/);
    await ada.see("A walk to the mountain.");

    await ada.click("button", "More for this collection");
    await ada.click("menuitem", "Archive");
    await ada.read("This collection is archived.");
    // This vault has just the one collection, so archiving it leaves none that is not archived.
    await goTo(ada, "#/collections");
    await ada.read("All your collections are archived.");
  },
);
