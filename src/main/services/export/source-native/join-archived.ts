import { join } from "node:path";
import { isInside } from "../../../filesystem/guards/is-inside.ts";

/** Manifests are files that anybody may have changed: their names must not lead out of the folder. */
export function joinArchived(folder: string, name: string): string {
  const path = join(folder, name);
  if (path === folder || !isInside(folder, path)) throw new Error(`Not a name of an archived file: ${name}`);
  return path;
}
