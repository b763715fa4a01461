/*
 * Finds a data folder from a datasource's keyword, ignoring its case. One source gets a path built
 * below the user's application data, two share a backup lookup, and the remaining keywords end in
 * an error.
 */
import { join } from "node:path";
import type { FileSystemInterface } from "./file-system-interface.ts";
import { getWindowsIPhoneBackupLocation } from "./windows-iphone-backup-location.ts";

/** Sources whose data lies wherever the user has put it. */
const SOURCES_WITHOUT_LOCATION = [
  "imagefolders",
  "chatgpt",
  "imessage",
  "applenotes",
  "obsidian",
  "evernote",
  "readwise",
  "mbox",
  "otter",
  "inboxfolder",
  "csv",
  "ics",
  "filesysteminventory",
  "telegram",
  "claude",
  "twitter",
  "session",
  "word",
  "markdown",
  "textfolders",
];

/** Where the program that a datasource comes from keeps its data. */
export async function findApplicationData(
  files: FileSystemInterface,
  keyword: string,
  subPath?: string | readonly string[],
): Promise<string> {
  const source = keyword.toLowerCase();
  if (source === "roam") {
    // A string is a single segment, and an absent or empty one becomes "backups". A list is used
    // as given: ["graph", "uploads"] ends in graph/uploads, and an empty list names the program's
    // own folder.
    const segments = typeof subPath === "object" ? subPath : [subPath || "backups"];
    return join(files.getOsAppDataPath(), "Roam Research", ...segments);
  }
  if (source === "imessagewin" || source === "applenoteswin") return getWindowsIPhoneBackupLocation(files);
  if (SOURCES_WITHOUT_LOCATION.includes(source)) {
    throw new Error(
      "InterfaceFileSystem > getApplicationDataLocation: iMessage, Obsidian, textFolders and Otter not implemented here",
    );
  }
  // Quotes the keyword as the caller wrote it, not in lower case.
  throw new Error(`Unknown datasource ${keyword}`);
}
