import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";

/** Programs put the manuals of others there. */
const PACKAGES_FOLDER = "node_modules";
/** Word leaves a file with this beginning beside each document that is open. */
const LOCK_FILE = "~$";

const { compare } = new Intl.Collator("en", { numeric: true });

/** The file itself, or those of a folder and all below it that an import takes, in its order. */
export function listSourceFiles(sourcePath: string, isWanted: (name: string) => boolean): string[] {
  return statSync(sourcePath).isDirectory() ? [...filesIn(sourcePath, isWanted)] : [sourcePath];
}

function* filesIn(folder: string, isWanted: (name: string) => boolean): Generator<string> {
  const entries = readdirSync(folder, { withFileTypes: true });
  for (const entry of entries.sort((one, other) => compare(one.name, other.name))) {
    const { name } = entry;
    if (name.startsWith(".") || name.startsWith(LOCK_FILE) || name === PACKAGES_FOLDER) continue;
    const path = join(folder, name);
    if (entry.isDirectory()) yield* filesIn(path, isWanted);
    else if (entry.isFile() && isWanted(name)) yield path;
  }
}

/** A file whose size can't be read adds nothing. */
export function sumFileSizes(paths: readonly string[]): number {
  return paths.reduce((sum, path) => sum + (statSync(path, { throwIfNoEntry: false })?.size ?? 0), 0);
}
