import { countOf } from "../../../libs/count-of.ts";
import type { LostFile } from "./find-source-files.ts";

/** For people: “No copy is left of “Recipes.enex” (3 entries).” */
export function tellLostFile({ name, entryCount, hasNewerCopy, hasOlderCopy }: LostFile): string {
  const file = `“${name}”${entryCount > 0 ? ` (${countOf(entryCount, "entry", "entries")})` : ""}`;
  if (hasNewerCopy) return `The copy that is left of ${file} may lack something.`;
  return hasOlderCopy ? `Only an older copy is left of ${file}.` : `No copy is left of ${file}.`;
}
