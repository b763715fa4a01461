import { readdir } from "node:fs/promises";

/** All files below a folder. One that is missing or can't be read has none. */
export async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isFile()).length;
}
