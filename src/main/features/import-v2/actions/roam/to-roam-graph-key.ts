import { resolve } from "node:path";

/** Under which the folder of a graph is recognised, however its path is written. */
export function toRoamGraphKey(graphPath: string, platform: NodeJS.Platform = process.platform): string {
  const path = resolve(graphPath).normalize("NFC");
  // There, names that differ only in their capitals name the same folder.
  return platform === "linux" ? path : path.toLowerCase();
}
