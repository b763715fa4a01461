import type { LostFile } from "./find-source-files.ts";

const NUMBERS = new Intl.NumberFormat("en-US");

/** For people: “No copy is left of “Recipes.enex” (3 entries).” */
export function tellLostFile({ name, entryCount, hasOlderCopy }: LostFile): string {
  const entries = entryCount === 1 ? "1 entry" : `${NUMBERS.format(entryCount)} entries`;
  const file = `“${name}”${entryCount > 0 ? ` (${entries})` : ""}`;
  return hasOlderCopy ? `Only an older copy is left of ${file}.` : `No copy is left of ${file}.`;
}
