import { countOf } from "../../formats/numbers.ts";
import type { SeveralRow } from "./several-draft.ts";

type Named = Pick<SeveralRow, "name" | "paths">;

/** What each row is called. Where several have one name, as mailboxes do, their folders tell them apart. */
export function nameRows(rows: readonly Named[]): readonly string[] {
  const names = new Map<Named, string>();
  for (const [name, group] of Map.groupBy(rows, (row) => row.name)) {
    const all = group.map(foldersOf);
    const sharedCount = countShared(all);
    for (const [index, row] of group.entries()) {
      const folders = all[index]!;
      const own = folders.slice(sharedCount).join("/") || folders.at(-1);
      const isAlone = all.every(({ length }) => length === sharedCount);
      names.set(row, isAlone ? name : `${name} (${own})`);
    }
  }
  return rows.map((row) => (row.paths.length > 1 ? countOf(row.paths.length, "file") : names.get(row)!));
}

const foldersOf = ({ paths: [path = ""] }: Named): readonly string[] =>
  path.split(/[\\/]/).filter(Boolean).slice(0, -1);

/** So many folders, from the top, all paths have in common. */
function countShared([first = [], ...others]: readonly (readonly string[])[]): number {
  const end = first.findIndex((folder, index) => others.some((other) => other[index] !== folder));
  return end === -1 ? first.length : end;
}
