import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";

/** What the database calls a file that it has not written to its end. */
const UNFINISHED = /^\.tmp/;

/** Writes that were cut off leave files that the database never removes. Nobody may write meanwhile. */
export async function removeUnfinishedFiles(path: string): Promise<void> {
  const files = await readdir(path, { recursive: true, withFileTypes: true });
  const unfinished = files.filter((file) => file.isFile() && UNFINISHED.test(file.name));
  await Promise.all(unfinished.map(({ parentPath, name }) => rm(join(parentPath, name), { force: true })));
}
