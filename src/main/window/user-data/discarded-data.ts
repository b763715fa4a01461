import { randomUUID } from "node:crypto";
import { mkdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { getUserDataPath } from "../../core/platform/common-user-path.ts";
import { rmdirWithRetry } from "../../core/platform/delete-with-retry.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** Deletes a folder of the application all at once: if it is killed meanwhile, its next start finds nothing of it. */
export async function discardFolder(path: string): Promise<void> {
  const discarded = locateDiscardedData();
  await mkdir(discarded, { recursive: true });
  try {
    await rename(path, join(discarded, randomUUID()));
  } catch (error) {
    // Windows moves no folder in which a file is open.
    if (!hasErrorCode(error, "ENOENT")) await rmdirWithRetry(path);
  }
  await rmdirWithRetry(discarded);
}

/** Deletes what an interrupted run had discarded. What still can't be deleted is logged and waits for the next start. */
export async function deleteDiscardedData(): Promise<void> {
  await rmdirWithRetry(locateDiscardedData()).catch(() => {});
}

function locateDiscardedData(): string {
  return join(getUserDataPath(), "discarded");
}
