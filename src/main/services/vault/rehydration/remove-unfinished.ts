import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";

const UNFINISHED = /^rehydrate-(new|temp-.*)\.db(-wal|-shm|-journal)?$/;

/** Removes what a rebuild that came to no end has left beside a vault's database. */
export async function removeUnfinished(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((each) => UNFINISHED.test(each)))
    await rm(join(folder, name), { force: true });
}
