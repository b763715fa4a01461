import { isAbsolute, resolve } from "node:path";

/**
 * The form in which a datastore remembers the file or folder that it was imported from, so that the same source is
 * recognised. What is no absolute path gives "", which matches no datastore.
 */
export function normalizeSourceUri(rawPath: string): string {
  return isAbsolute(rawPath) ? resolve(rawPath) : "";
}
