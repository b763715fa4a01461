import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** By which names the entries of a datastore tell their files. With null when some don't. */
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
