import { chmod, lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

const WRITABLE_BY_OWNER = 0o200;

/** The vault protects its files from changes. What has been exported belongs to the person, who may change and delete it. */
export async function makeWritable(path: string): Promise<void> {
  const entry = await lstat(path);
  if (entry.isFile() || entry.isDirectory()) {
    // Some drives know no such rights, and refuse to change them.
    if (!(entry.mode & WRITABLE_BY_OWNER)) await chmod(path, entry.mode | WRITABLE_BY_OWNER).catch(() => {});
  }
  if (!entry.isDirectory()) return;
  for (const name of await readdir(path)) await makeWritable(join(path, name));
}
