import { readdirSync } from "node:fs";
import { basename, dirname } from "node:path";
import type { Wanted } from "./own-files.ts";

/**
 * Whoever chooses the folder in which a program keeps its sessions means the hidden one around it, with all that the program
 * keeps. Other folders have such names, too: what lies beside them tells.
 */
export function findProgramFolder(path: string, importers: readonly Wanted[]): string {
  const folder = dirname(path);
  if (!basename(folder).startsWith(".")) return path;
  const isOfProgram = importers.some(({ guide: { mainFile } }) => {
    if (!mainFile?.isInUse || !mainFile.folderOf || !mainFile.pattern.test(basename(path))) return false;
    return listNames(folder).some((name) => mainFile.neighbours?.test(name));
  });
  return isOfProgram ? folder : path;
}

function listNames(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
