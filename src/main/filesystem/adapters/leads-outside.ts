/*
 * Resolves the links of both folder and path before comparing them, since their text alone can't
 * show where a link leads.
 */
import { isInside } from "../guards/is-inside.ts";
import { realEntryLocation, realFolderLocation, realLocation } from "../guards/real-location.ts";
import type { FileAccess } from "./local-storage-adapter.ts";

/** Whether a path below a folder leaves it through a link. */
export async function leadsOutside(folder: string, path: string, access: FileAccess): Promise<boolean> {
  if (path === folder) return false;
  // Deleting or describing a link concerns the link itself, so its target doesn't count.
  const locationOf = access === "delete" || access === "stat" ? realEntryLocation : realLocation;
  const [realFolder, location] = await Promise.all([realFolderLocation(folder), locationOf(path)]);
  return !isInside(realFolder, location);
}
