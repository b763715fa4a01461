import { join, parse } from "node:path";
import { hasErrorCode } from "../../../../../libs/has-error-code.ts";

/** Two places for a file in a folder: when another file has the name, the second tells them apart by the mark. */
export function placesFor(folder: string, name: string, mark: string): readonly [string, string] {
  const { name: stem, ext } = parse(name);
  return [join(folder, name), join(folder, `${stem}-${mark}${ext}`)];
}

export function throwUnlessTaken(error: unknown): void {
  if (!hasErrorCode(error, "EEXIST")) throw error;
}
