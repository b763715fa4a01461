import type { PrunedDatastore } from "./prune-link-inputs.ts";

/** By the names of their files and folders, with null for those that tell none. An entry can come from several. */
export function countEntriesOfFiles({
  vaultDb,
  datastoreGuid,
}: Pick<PrunedDatastore, "datastoreGuid" | "vaultDb">): Map<string | null, number> {
  const rows = vaultDb.all<{ files: string | null; count: number }>(
    `SELECT iif(json_valid(metadata), metadata -> '$.sourceFile', NULL) AS files, count(*) AS count FROM block
     WHERE datastore = (SELECT _id FROM datastore WHERE guid = ?) AND is_entry = 1 GROUP BY files`,
    datastoreGuid,
  );
  const counts = new Map<string | null, number>();
  for (const { files, count } of rows) {
    // Those of a folder from elsewhere tell "Recipes/".
    const names = [JSON.parse(files ?? "null") as string | string[] | null]
      .flat()
      .map((name) => name?.replace(/\/$/, "") ?? null);
    for (const name of names.length > 0 ? names : [null]) counts.set(name, (counts.get(name) ?? 0) + count);
  }
  return counts;
}
