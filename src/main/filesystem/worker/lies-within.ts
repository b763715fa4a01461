import { isPathPermitted } from "../../database/context/is-path-permitted.ts";
import { realEntryLocationSync, realLocationSync } from "../guards/real-location.ts";
import type { WorkerFileOperation } from "./worker-files.ts";

/** Whether a physical path really lies in one of the folders: a link on the way counts for what it leads to. */
export function liesWithin(
  path: string,
  folders: readonly string[],
  operation: WorkerFileOperation,
): boolean {
  return liesWithinLocations(path, locateFolders(folders), operation);
}

/** As `liesWithin`, for who has located the folders before. */
export function liesWithinLocations(
  path: string,
  locations: readonly string[],
  operation: WorkerFileOperation,
): boolean {
  const location = operation === "delete" ? realEntryLocationSync(path) : realLocationSync(path);
  return isPathPermitted(location, locations);
}

export function locateFolders(folders: readonly string[]): string[] {
  return folders.filter(Boolean).map(realLocationSync);
}
