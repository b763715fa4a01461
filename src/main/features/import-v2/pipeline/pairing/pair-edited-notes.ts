import type { TempDatabase } from "../../framework/temp-database.ts";
import { isUnpaired, type Side, selectPairs } from "./sides.ts";

const leftNotes = (side: Side) => `
  SELECT entry.*, own.content AS title FROM ${side.entries} AS entry CROSS JOIN ${side.blocks} AS own USING (id)
  WHERE entry.is_entry AND type = 'Note' AND date IS NOT NULL AND ${isUnpaired(side)}`;

/**
 * A note that was edited and has another name now, as its notebook has, still has its title and the time at which it was
 * written first. So has a copy in another notebook: this is only for what none of the other files holds.
 */
export function pairEditedNotes(tempDb: TempDatabase): void {
  tempDb.run(`INSERT INTO pair ${selectPairs(leftNotes, ["title", "date"])}`);
}
