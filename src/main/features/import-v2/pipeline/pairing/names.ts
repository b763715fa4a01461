// Many sources name what they hold by its path, some with its signs encoded.
const FOLDER = /^.*(?:\/|%2F)/s;
const FOLDER_OR_KIND = /^(?:.*(?:\/|%2F|::)|[a-z-]+:)/s;

/** The folder in a name that is a path, with the slash at its end. Null without one. */
export const folderIn = (name: string): string | null => FOLDER.exec(name)?.[0] ?? null;

/** What a file is called in its folder, or an appointment in its calendar, the same in all of its spellings. */
export const fileNameIn = (name: string): string => respell(name.replace(FOLDER_OR_KIND, ""));

/** Notion ends the names of pages with a number that stays when they are renamed. */
export const idInName = (name: string): string | null => /[0-9a-f]{32}(?:\.[^./]*)?$/.exec(name)?.[0] ?? null;

/** What a part is called within its entry, whatever that is called. */
export const nameWithinEntry = (name: string, entry: string): string =>
  name.startsWith(entry) ? name.slice(entry.length) : name.replace(/^.*#/s, "");

/** Systems write the same accents in different ways, and each program encodes other signs. */
export function respell(name: string): string {
  try {
    return decodeURIComponent(name).normalize("NFC");
  } catch {
    return name.normalize("NFC");
  }
}
