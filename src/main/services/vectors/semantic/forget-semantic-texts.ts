import { statSync } from "node:fs";
import { isRenewed } from "../../../database/overwriting/is-renewed.ts";
import { runOverwritingTask } from "../../../database/overwriting/overwriting-task.ts";
import { REBUILD_ROOM_FACTOR } from "../../../database/rebuild-room.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { measureFreeBytes } from "../../../libs/measure-free-bytes.ts";

/** Few enough for others to write meanwhile. */
const ITEMS_AT_ONCE = 1_000;

/** Whether a semantic database may still hold texts, which earlier versions have stored beside their hashes. */
export function mayHoldSemanticTexts(databasePath: string): boolean {
  const size = statSync(databasePath, { throwIfNoEntry: false })?.size ?? 0;
  return size > 0 && !isRenewed(databasePath);
}

/** Takes them out, also from unused places in the file. Answers false when there is no room. Belongs in a thread. */
export async function forgetSemanticTexts(databasePath: string, signal: AbortSignal): Promise<boolean> {
  if (!mayHoldSemanticTexts(databasePath)) return true;
  if (measureFreeBytes(databasePath) < REBUILD_ROOM_FACTOR * statSync(databasePath).size) return false;
  const client = new WorkerDbClient({ dbPath: databasePath });
  await client.connect();
  try {
    // At first, the file comes into being without tables.
    const hasItems = client.db.get("SELECT 1 FROM sqlite_master WHERE name = 'semantic_items'");
    const last = hasItems && client.db.get<{ id: number | null }>("SELECT max(id) AS id FROM semantic_items");
    for (let id = 0; id < (last?.id ?? 0); id += ITEMS_AT_ONCE) {
      signal.throwIfAborted();
      await client.execute(
        "UPDATE semantic_items SET content_text = NULL WHERE id > ? AND id <= ? AND content_text IS NOT NULL",
        [id, id + ITEMS_AT_ONCE],
      );
    }
  } finally {
    await client.close();
  }
  signal.throwIfAborted();
  await runOverwritingTask({ databasePath, work: "file" });
  return true;
}
