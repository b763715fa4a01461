import { existsSync, statSync } from "node:fs";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import { SMALL_FILE_BYTES } from "../rebuild-room.ts";
import { overwriteInThread } from "./overwrite-in-thread.ts";
import { OVERWRITTEN_DATABASES } from "./overwritten-databases.ts";

/**
 * To be called once rows with words of conversations were deleted: text indexes, logs and unused places in the files would
 * keep the words. What takes long is left to the next start.
 */
export async function overwriteDeletedTexts(
  connections: Pick<ConnectionManager, "locateDatabase">,
  signal?: AbortSignal,
): Promise<void> {
  const paths = OVERWRITTEN_DATABASES.map((database) => connections.locateDatabase(database));
  const tasks = paths.filter(existsSync).flatMap((databasePath) => {
    const isSmall = statSync(databasePath).size < SMALL_FILE_BYTES;
    return [
      { databasePath, work: "texts" },
      { databasePath, work: isSmall ? "file" : "later" },
    ] as const;
  });
  await overwriteInThread(tasks, signal);
}
