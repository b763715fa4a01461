import type { PropertyChange } from "../../framework/property-change.ts";
import { folderIn } from "./names.ts";

interface Move {
  readonly from: string;
  readonly to: string;
}

/** As SQL: whether an entry lies below `from`, but not below `except`, and in no block of a folder. */
export const IS_LEFT_BEHIND = `
  container IS NULL AND is_entry AND source_uid >= :from AND source_uid < :from || char(1114111)
  AND (:except IS NULL OR substr(source_uid, 1, length(:except)) <> :except)`;

export interface LeftBehind {
  readonly from: string;
  readonly except: string | null;
}

const END_OF_FOLDER = /(?<=\/|%2F)/;

/**
 * In some sources, folders stand only in the names of the entries. This tells which of these were moved to another folder,
 * and which have stayed in theirs while it was moved or renamed.
 */
export class MovedEntries {
  readonly #counts = new Map<string, number>();
  readonly #renamings = new Set<string>();

  add(oldName: string, newName: string): void {
    const move = findMove(oldName, newName);
    if (!move) return;
    const key = JSON.stringify(move);
    this.#counts.set(key, (this.#counts.get(key) ?? 0) + 1);
  }

  /** Once all are added. A folder is another one when several went the same way and none has stayed. */
  findRenamedFolders(hasLeftBehind: (place: LeftBehind) => boolean): void {
    for (const [key, count] of this.#counts) {
      const { from, to }: Move = JSON.parse(key);
      const place = { from, except: to.startsWith(from) ? to : null };
      if (count > 1 && !hasLeftBehind(place)) this.#renamings.add(key);
    }
  }

  /** Nothing for an entry that is where it was, or that its folder has taken along. */
  findChange(oldName: string, newName: string): PropertyChange | undefined {
    const move = findMove(oldName, newName);
    if (!move || this.#renamings.has(JSON.stringify(move))) return undefined;
    return { property: "folder", oldValue: folderIn(oldName), newValue: folderIn(newName) };
  }
}

/** Without the folders below that are called the same as before. */
function findMove(oldName: string, newName: string): Move | undefined {
  const from = foldersOf(oldName);
  const to = foldersOf(newName);
  while (from.length > 0 && from.at(-1) === to.at(-1)) {
    from.pop();
    to.pop();
  }
  return from.length + to.length === 0 ? undefined : { from: from.join(""), to: to.join("") };
}

const foldersOf = (name: string): string[] => folderIn(name)?.split(END_OF_FOLDER) ?? [];
