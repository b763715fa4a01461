import { randomUUID } from "node:crypto";
import { lstat, mkdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { getUserDataPath } from "../../core/platform/common-user-path.ts";
import { rmdirWithRetry } from "../../core/platform/delete-with-retry.ts";

/** Deletes a folder of the application all at once: if it is killed meanwhile, its next start finds nothing of it. */
export async function discardFolder(path: string): Promise<void> {
  const discarded = locateDiscardedData();
  try {
    await mkdir(discarded, { recursive: true });
    await rename(path, join(discarded, randomUUID()));
  } catch {
    // A full disk takes no new folder, and Windows moves none in which a file is open.
    await rmdirWithRetry(path);
  }
  await rmdirWithRetry(discarded);
}

/** Without its link alone, the data would stay; and where it leads, there may be more than the application's files. */
export async function refuseLinkedFolder(path: string): Promise<void> {
  const status = await lstat(path).catch(() => undefined);
  if (status?.isSymbolicLink()) {
    throw new Error(`This is a link to a folder elsewhere, which can only be deleted by hand: ${path}`);
  }
}

/** Deletes what an interrupted run had discarded. What still can't be deleted is logged and waits for the next start. */
export async function deleteDiscardedData(): Promise<void> {
  await rmdirWithRetry(locateDiscardedData()).catch(() => {});
}

function locateDiscardedData(): string {
  return join(getUserDataPath(), "discarded");
}
