import type { Importer } from "./importers.ts";

/** What the system's dialog lets the user choose. */
export type Choosable = "folder" | "files";

/** The ways in which an export of this kind can be chosen, the more likely one first. */
export function listChoosable({ supportsDirectory, guide: { mainFile } }: Importer): readonly Choosable[] {
  if (!supportsDirectory) return ["files"];
  // Services pack the folders that one downloads from them. What a program works with isn't packed.
  const maybePacked = mainFile !== undefined && !mainFile.isInUse;
  return supportsDirectory === "both" || maybePacked ? ["folder", "files"] : ["folder"];
}

export function labelOfChoice(choosable: Choosable, { supportsMultipleFiles }: Importer): string {
  if (choosable === "folder") return "Choose folder";
  return supportsMultipleFiles ? "Choose files" : "Choose file";
}
