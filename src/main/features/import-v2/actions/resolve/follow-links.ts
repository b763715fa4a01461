import { realLocation } from "../../../../filesystem/guards/real-location.ts";
import { isNativeShape, shapeOfPath, toSlashes } from "./path-shape.ts";

/** Where a path leads on this machine, also when nothing is there any more. Paths of other systems stay as they are. */
export async function followLinks(path: string): Promise<string> {
  const { platform } = process;
  if (!isNativeShape(shapeOfPath(toSlashes(path, platform)), platform)) return path;
  // What can't be followed, such as a circle of links, is refused by the checks that come later.
  return realLocation(path).catch(() => path);
}
