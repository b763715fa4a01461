import { lstat, mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";

const LONGEST_NAME_BYTES = 255;

/** Creates a folder that no other user of the machine can look into, although they share its surroundings. */
export async function createBackupFolder(baseFolder: string, name: string): Promise<string> {
  await mkdir(baseFolder, { recursive: true, mode: 0o700 });
  const userId = process.getuid?.();
  const isOwn = userId === undefined || (await lstat(baseFolder)).uid === userId;
  const folder = join(isOwn ? baseFolder : `${baseFolder}-${userId}`, name);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Keeps a content under a name of its own, also when the same file was kept before. */
export async function writeBackup(folder: string, virtualPath: string, content: string): Promise<string> {
  for (let count = 1; ; count++) {
    const backupPath = join(folder, backupName(virtualPath, count));
    try {
      await writeFile(backupPath, content, { flag: "wx", mode: 0o600 });
      return backupPath;
    } catch (error) {
      if (!hasErrorCode(error, "EEXIST")) throw error;
    }
  }
}

export async function removeBackupFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
}

function backupName(virtualPath: string, count: number): string {
  const ending = count === 1 ? "" : `-${count}`;
  let name = virtualPath.replace(/[:/]+/g, "-");
  while (Buffer.byteLength(name + ending) > LONGEST_NAME_BYTES) name = name.slice(0, -1);
  return name + ending;
}
