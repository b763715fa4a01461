import { isPathPermitted } from "../../database/context/is-path-permitted.ts";
import { realEntryLocationSync, realLocationSync } from "../guards/real-location.ts";
import type { WorkerFileOperation } from "./worker-files.ts";

/** Whether a physical path really lies in one of the folders: a link on the way counts for what it leads to. */
export function liesWithin(
  path: string,
  folders: readonly string[],
  operation: WorkerFileOperation,
): boolean {
  const location = operation === "delete" ? realEntryLocationSync(path) : realLocationSync(path);
  return isPathPermitted(location, folders.filter(Boolean).map(realLocationSync));
}
