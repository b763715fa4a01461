import type { TempDatabase } from "../../framework/temp-database.ts";
import { toLikelyName } from "../../shared/source-files/file-matches.ts";
import { filesOf } from "../gate/files-of.ts";
import { isUnpaired, OLD, type Side, selectPairs } from "./sides.ts";

const leftNotes = (side: Side) => `
  SELECT entry.*, own.content AS title FROM ${side.entries} AS entry CROSS JOIN ${side.blocks} AS own USING (id)
  WHERE entry.is_entry AND type = 'Note' AND date IS NOT NULL AND ${isUnpaired(side)}
    ${side === OLD ? `AND were_read(${filesOf("own")})` : ""}`;

/**
 * A note that was edited and has another name now, as its notebook has, still has its title and the time at which it was
 * written first. So has a copy in another notebook: this is only for what none of the other files holds. If not everything was
 * read, `readFiles` tell which notebooks lack it.
 */
export function pairEditedNotes(tempDb: TempDatabase, readFiles?: readonly string[]): void {
  const read = new Set(readFiles?.map(toLikelyName));
  tempDb.defineFunction("were_read", (files) => {
    const names = [JSON.parse(files ?? "[]") as string | string[]].flat();
    const areRead = names.length > 0 && names.every((name) => read.has(toLikelyName(name)));
    return readFiles === undefined || areRead ? "1" : "0";
  });
  tempDb.run(`INSERT INTO pair ${selectPairs(leftNotes, ["title", "date"])}`);
}
