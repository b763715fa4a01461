import { join } from "node:path";
import {
  parseArchivedManifest,
  readManifestText,
} from "../../../features/import-v2/orchestration/reprocess/read-archived-manifest.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { namesInArchive, type SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** Stands for whatever a copy holds: one always stays. */
const ANYTHING = "";

/**
 * Of events whose copies of the source could go, those that have to keep theirs: no other copy holds a file from which
 * entries of the vault came, or there is no other.
 */
export async function findSoleCopies(
  { vaultDb, datastoreGuid, datastoreDir }: PrunedDatastore,
  doomed: readonly number[],
): Promise<ReadonlySet<number>> {
  const files = [...listFilesOfEntries({ vaultDb, datastoreGuid })].filter((name) => name !== null);
  const sole = new Set<number>();
  const holders = new Map<string, number>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    const manifest = await readArchivedManifest(datastoreDir, sequence);
    for (const name of manifest ? [ANYTHING, ...namesInArchive(manifest.archive)] : []) {
      const holder = holders.get(name);
      // The newest copy counts, but none that could go if another one stays.
      if (holder === undefined || doomed.includes(holder) || !doomed.includes(sequence)) {
        holders.set(name, sequence);
      }
    }
  }
  for (const name of [ANYTHING, ...files]) {
    const holder = holders.get(name);
    if (holder !== undefined && doomed.includes(holder)) sole.add(holder);
  }
  return sole;
}

/** With null when some entries don't tell theirs. */
export function listFilesOfEntries({
  vaultDb,
  datastoreGuid,
}: Omit<PrunedDatastore, "datastoreDir">): Set<string | null> {
  const rows = vaultDb.all<{ files: string | null }>(
    `SELECT DISTINCT iif(json_valid(metadata), metadata -> '$.sourceFile', NULL) AS files FROM block
     WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND is_entry = 1`,
    datastoreGuid,
  );
  return new Set(
    rows.flatMap(({ files }) => {
      const names = [JSON.parse(files ?? "null") as string | string[] | null].flat();
      return names.length > 0 ? names : [null];
    }),
  );
}

/** Nothing for an event without a copy of its source. */
export async function readArchivedManifest(
  datastoreDir: string,
  sequence: number,
): Promise<SourceManifest | undefined> {
  const path = join(eventDataDir(datastoreDir, sequence), SOURCE_MANIFEST_FILENAME);
  return parseArchivedManifest(await readManifestText(path).catch(() => ""));
}
