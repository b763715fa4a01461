import { chmod, readdir, stat, unlink } from "node:fs/promises";
import { basename, join } from "node:path";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";

/** Below the user's data. Earlier versions have kept copies there; nothing is added any more. */
export const RETAINED_BUNDLES_FOLDER = "support-bundles";

const RETENTION_MS = 30 * 24 * 60 * 60_000;
const BUNDLE_NAME = /^kestrune-support-.*\.zip$/;

export async function applyOwnerOnlyDirectoryPermissions(folder: string, logger: NamedLogger): Promise<void> {
  if (process.platform === "win32") return;
  try {
    await chmod(folder, 0o700);
  } catch (error) {
    logger.warn("Failed to apply owner-only support bundle directory permissions", {
      folder: basename(folder),
      error: messageOf(error),
    });
  }
}

/** Deletes bundles that nobody needs any more. What can't be listed or deleted stays until the next time. */
export async function deleteExpiredBundles(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const deletions = names
    .filter((name) => BUNDLE_NAME.test(name))
    .map((name) => deleteIfExpired(join(folder, name)));
  await Promise.allSettled(deletions);
}

async function deleteIfExpired(path: string): Promise<void> {
  const { mtimeMs } = await stat(path);
  if (mtimeMs && Date.now() - mtimeMs > RETENTION_MS) await unlink(path);
}
