import { join } from "node:path";
import { isInside } from "../guards/is-inside.ts";

/**
 * The physical path of a virtual one below its root's folder. Callers may use it without a test of their rights,
 * so it never leads out of the folder.
 */
export function joinBelow(folder: string, relativePath: string, virtualPath: string): string {
  const physicalPath = join(folder, relativePath);
  if (!isInside(folder, physicalPath)) throw new Error(`Permission denied: read on ${virtualPath}`);
  return physicalPath;
}
