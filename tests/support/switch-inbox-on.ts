import type { Person } from "./person.ts";

/** Has the vault, into which nothing was imported yet, import by itself what is put into a folder. */
export async function switchInboxOn(person: Person): Promise<void> {
  await person.click("link", "Imports");
  // Once this is known, the switch moves down.
  await person.find("heading", "Nothing has been imported yet");
  await person.click("switch", "Import by itself what is put into a folder");
}
