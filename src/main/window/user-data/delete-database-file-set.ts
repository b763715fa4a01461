import { existsSync } from "node:fs";
import { basename } from "node:path";
import { unlinkWithRetry } from "../../core/platform/delete-with-retry.ts";
import { listSetAsideDatabases } from "../../database/set-aside-database.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ClearingDetails } from "./clearing-details.ts";

const LOCKED_NOTE = "File locked — will be released on exit and recreated empty on next launch";

/**
 * Deletes a database with the files beside it and damaged ones that it replaced, and tells whether the database is gone. One that stays keeps its log:
 * without it, it could be damaged.
 */
export async function deleteDatabaseFileSet(
  path: string,
  details: ClearingDetails,
  key: string,
): Promise<boolean> {
  const deletedFiles: string[] = [];
  const remove = async (file: string) => {
    const existed = existsSync(file);
    await unlinkWithRetry(file);
    if (existed) deletedFiles.push(basename(file));
  };
  let isGone = false;
  try {
    await remove(path);
    isGone = true;
    const others = [`${path}-shm`, `${path}-wal`, ...listSetAsideDatabases(path)];
    for (const file of others) await remove(file).catch(() => {});
  } catch (error) {
    details[`${key}DeleteError`] = messageOf(error);
    details[`${key}DeleteNote`] = LOCKED_NOTE;
  }
  details[`${key}Deleted`] = isGone;
  details[`${key}FilesDeleted`] = deletedFiles;
  return isGone;
}
