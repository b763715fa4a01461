import { hash } from "node:crypto";

const ID_LENGTH = 12;

/** Always the same for one relative path. */
export function generatePathId(segments: readonly string[]): string {
  return hash("md5", segments.join("/"), "hex").slice(0, ID_LENGTH);
}

/** The ids of the folders above, the topmost first. */
export function buildPathAncestry(segments: readonly string[]): string[] {
  return segments.slice(0, -1).map((_, index) => generatePathId(segments.slice(0, index + 1)));
}
