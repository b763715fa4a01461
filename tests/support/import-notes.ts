/*
 * Writes the given files into a folder below a temporary one, then takes them through the import
 * screen until the window reports the source as added.
 */
import { join } from "node:path";
import { writeFiles } from "../../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./begin-import.ts";
import type { Person } from "./person.ts";

/** Makes a source of a folder of notes. */
export async function importNotes(ada: Person, name: string, files: Record<string, string>): Promise<void> {
  const folder = join(tempFolder(), name);
  writeFiles(folder, files);
  await beginImport(ada, "markdown");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  // `examine` looks once and doesn't wait, so this choice is only made where it already shows.
  if (await ada.examine("radio", /new source/)) await ada.click("radio", /new source/);
  await ada.click("button", "Import");
  await ada.read(`${name}: Added`);
}
