import { unlinkWithRetry } from "../../../core/platform/delete-with-retry.ts";

const ENDINGS = ["", "-wal", "-shm", "-journal"];

/** Deletes a database with what SQLite may have left beside it. Never fails, but tells of each file that stays. */
export async function deleteDatabaseFiles(
  path: string,
  onFailure: (file: string, error: unknown) => void,
): Promise<void> {
  for (const file of ENDINGS.map((ending) => path + ending)) {
    await unlinkWithRetry(file).catch((error) => onFailure(file, error));
  }
}
