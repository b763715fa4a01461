import { join } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  parseArchivedManifest,
  readManifestText,
} from "../../../features/import-v2/orchestration/reprocess/read-archived-manifest.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { namesInArchive } from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/**
 * Of events whose copies of the source could go, those that have to keep theirs: no other copy holds a file from which
 * entries of the vault came.
 */
export async function findSoleCopies(
  { vaultDb, datastoreGuid, datastoreDir }: PrunedDatastore,
  doomed: readonly number[],
): Promise<ReadonlySet<number>> {
  const files = listFilesOfEntries(vaultDb, datastoreGuid);
  const sole = new Set<number>();
  if (files.size === 0) return sole;
  const holders = new Map<string, number>();
  for (const sequence of await listEventSequences(datastoreDir)) {
    for (const name of await listArchivedNames(datastoreDir, sequence)) {
      const holder = holders.get(name);
      // The newest copy counts, but none that could go if another one stays.
      if (holder === undefined || doomed.includes(holder) || !doomed.includes(sequence)) {
        holders.set(name, sequence);
      }
    }
  }
  for (const name of files) {
    const holder = holders.get(name);
    if (holder !== undefined && doomed.includes(holder)) sole.add(holder);
  }
  return sole;
}

function listFilesOfEntries(vaultDb: QueryConnection, datastoreGuid: string): ReadonlySet<string> {
  const rows = vaultDb.all<{ files: string }>(
    `SELECT DISTINCT metadata -> '$.sourceFile' AS files FROM block
     WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND is_entry = 1
       AND json_valid(metadata) AND metadata -> '$.sourceFile' IS NOT NULL`,
    datastoreGuid,
  );
  return new Set(rows.flatMap(({ files }) => JSON.parse(files) as string | string[]));
}

async function listArchivedNames(datastoreDir: string, sequence: number): Promise<readonly string[]> {
  const path = join(eventDataDir(datastoreDir, sequence), SOURCE_MANIFEST_FILENAME);
  const manifest = parseArchivedManifest(await readManifestText(path).catch(() => ""));
  return manifest ? namesInArchive(manifest.archive) : [];
}
