import type { TempDatabase } from "../../framework/temp-database.ts";
import { IS_LEFT_BEHIND, MovedEntries } from "./moved-entries.ts";

const IS_RENAMED = "previous_uid IS NOT NULL AND is_entry AND container IS NULL";

/** Notes of renamed entries that they lie in another folder now, where no block stands for it. */
export function noteMovedEntries(tempDb: TempDatabase): void {
  const moved = new MovedEntries();
  tempDb.defineFunction("add_move", (oldName, newName) => {
    moved.add(oldName!, newName!);
    return null;
  });
  tempDb.defineFunction("folder_change", (oldName, newName) => {
    const change = moved.findChange(oldName!, newName!);
    return change ? JSON.stringify(change) : null;
  });
  tempDb.get(`SELECT count(add_move(previous_uid, source_uid)) FROM previous_state WHERE ${IS_RENAMED}`);
  moved.findRenamedFolders(
    (place) => tempDb.get(`SELECT 1 FROM new_state WHERE ${IS_LEFT_BEHIND} LIMIT 1`, place) !== undefined,
  );
  tempDb.run(
    `UPDATE previous_state SET folder_change = folder_change(previous_uid, source_uid) WHERE ${IS_RENAMED}`,
  );
}
