import { randomUUID } from "node:crypto";
import { copyFile, link, rename, rm, symlink } from "node:fs/promises";
import { digestOf } from "../../agent/memory/digest.ts";

/** An instance's id can hold anything but a colon. */
export function toFolderName(instanceId: string): string {
  return /^[a-z0-9][a-z0-9_-]{0,63}$/.test(instanceId) ? instanceId : digestOf(instanceId);
}

/** Nobody sees the file half written, or missing. */
export async function replaceFile(path: string, create: (path: string) => Promise<void>): Promise<void> {
  const temporaryPath = `${path}.${randomUUID()}.tmp`;
  try {
    await create(temporaryPath);
    await rename(temporaryPath, path);
  } finally {
    await rm(temporaryPath, { force: true });
  }
}

/** Whatever is written into the file reaches its source as well. */
export async function linkFile(source: string, path: string): Promise<void> {
  // Windows lets few users make the first kind, and the second only on the same drive.
  await symlink(source, path)
    .catch(() => link(source, path))
    .catch(() => copyFile(source, path));
}
