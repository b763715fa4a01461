import { rm } from "node:fs/promises";
import { join } from "node:path";
import { listFolder } from "./event-folders.ts";

const DRAFT_NAME =
  /^(?:(?:manifest|resource-index|\.import-commit-.+|\.compaction-pending-\d+)\.json|\.import-writer\.lock)\.tmp\./;

/** Removes from a folder what somebody was writing when he was killed. Only for who knows that nobody writes now. */
export async function removeDrafts(folder: string): Promise<void> {
  for (const name of await listFolder(folder)) {
    if (DRAFT_NAME.test(name)) await rm(join(folder, name), { force: true });
  }
}
