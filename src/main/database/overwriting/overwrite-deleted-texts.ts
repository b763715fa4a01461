import { existsSync } from "node:fs";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import { overwriteInThread } from "./overwrite-in-thread.ts";
import { OVERWRITTEN_DATABASES } from "./overwritten-databases.ts";

/**
 * To be called once rows with words of conversations were deleted: text indexes and logs would keep the words for a while.
 * Others can write meanwhile.
 */
export function overwriteDeletedTexts(connections: Pick<ConnectionManager, "locateDatabase">): Promise<void> {
  const paths = OVERWRITTEN_DATABASES.map((database) => connections.locateDatabase(database));
  const existing = paths.filter((path) => existsSync(path));
  return overwriteInThread(...existing.map((databasePath) => ({ databasePath, work: "texts" }) as const));
}
