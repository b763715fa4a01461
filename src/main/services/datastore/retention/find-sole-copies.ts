import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { listFilesOfEntries } from "./list-files-of-entries.ts";
import { isFromElsewhere, listNamesIn, readOrigin } from "./list-origins.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** Stands for whatever a copy holds: one always stays. */
const ANYTHING = "";

/**
 * Of events whose copies of the source could go, those that have to keep theirs: no other copy holds a file from which
 * entries of the vault came, or there is no other.
 */
export async function findSoleCopies(
  datastore: PrunedDatastore,
  doomed: readonly number[],
): Promise<ReadonlySet<number>> {
  const { datastoreDir } = datastore;
  const files = [...listFilesOfEntries(datastore)].filter((name) => name !== null);
  const wanted = [ANYTHING, ...files];
  const holders = new Map<string, number>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    const copy = await readOrigin(datastore, sequence);
    if (!copy) continue;
    const names = new Set([ANYTHING, ...(await listNamesIn(datastoreDir, copy))]);
    for (const name of wanted) {
      if (!names.has(name) && !isFromElsewhere(name, copy) && !holdsFolder(names, name)) continue;
      const holder = holders.get(name);
      // The newest copy counts, but none that could go if another one stays.
      if (holder === undefined || doomed.includes(holder) || !doomed.includes(sequence)) {
        holders.set(name, sequence);
      }
    }
  }
  return new Set([...holders.values()].filter((holder) => doomed.includes(holder)));
}

/** A repair leaves a copy of the whole source, in which folders from elsewhere lie, too. */
const holdsFolder = (names: ReadonlySet<string>, folder: string): boolean =>
  folder.endsWith("/") && [...names].some((name) => name.startsWith(folder));
