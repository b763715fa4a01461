import { isAbsolute, relative, sep } from "node:path";

/** Whether a physical path is a folder or lies below it. Whole names count, and no link is followed. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
