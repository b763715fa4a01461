import Database from "better-sqlite3";
import { QueryConnection } from "./connection/query-connection.ts";
import { beginReplacement, replaceDatabase } from "./set-aside-database.ts";

/**
 * Has a new file filled, which then takes the place of a damaged one: whoever is killed meanwhile still has all of that.
 * It must be closed. `tell` gets its new path before that.
 */
export function refillDatabase(
  path: string,
  fill: (replacement: QueryConnection) => void,
  tell: (keptPath: string) => void,
): void {
  const replacementPath = beginReplacement(path);
  const replacement = new QueryConnection(new Database(replacementPath));
  try {
    replacement.transaction(() => fill(replacement));
  } finally {
    replacement.raw.close();
  }
  replaceDatabase(path, replacementPath, tell);
}
