import { resolve } from "node:path";

/** Under which a folder is recognised, however its path is written. */
export function toFolderKey(folder: string, platform: NodeJS.Platform = process.platform): string {
  const path = resolve(folder).normalize("NFC");
  // There, names that differ only in their capitals name the same folder.
  return platform === "linux" ? path : path.toLowerCase();
}
