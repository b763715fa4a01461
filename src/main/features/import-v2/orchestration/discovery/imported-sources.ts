/*
 * Lists the Roam graphs and browser profiles that a vault holds as datastores or is importing
 * right now, one entry for each folder. Both exported functions give `listOnePerFolder` their
 * datasource names and a way to get from a source URI to a folder. That function opens the vault,
 * notes the rows of the database first and the running imports after them, and sorts what is left
 * by datastore name. The rows have to come first, because a running import only fills a folder
 * that no row has taken.
 */
import { dirname, extname } from "node:path";
import type {
  ImportedChromiumBookmarkProfile,
  ImportedRoamGraph,
} from "../../../../../../shared/imports/found-sources.ts";
import { IS_EMPTY_FAILURE } from "../../../../database/storage/is-empty-failure.ts";
import { toVaultId } from "../../../../database/vault-names.ts";
import { deriveDatastoreSourceUri } from "../../shared/derive-datastore-source-uri.ts";
import type { ActiveImport } from "../active-import.ts";
import { type ImportVault, openImportVault } from "../import-vaults.ts";
import { toFolderKey } from "./to-folder-key.ts";

interface ImportedFrom {
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datastoreStatus: string;
  readonly sourceUri: string;
}

type ListImports = () => Iterable<ActiveImport>;

/** The graphs of Roam that are datastores of the vault, or become one just now. */
export async function listImportedRoamGraphs(
  listImports: ListImports,
  vaultId?: string,
): Promise<ImportedRoamGraph[]> {
  const found = await listOnePerFolder(["roam-research", "roam"], graphFolderOf, listImports, vaultId);
  return found.map(([graphKey, graphPath, source]) => ({ graphPath, graphKey, ...source }));
}

/** As above, for the profiles of browsers whose bookmarks are imported. */
export async function listImportedBookmarkProfiles(
  listImports: ListImports,
  vaultId?: string,
): Promise<ImportedChromiumBookmarkProfile[]> {
  const found = await listOnePerFolder(["chromium-bookmarks"], (uri) => uri, listImports, vaultId);
  // Takes `sourceUri` out of the answer, as for a profile it is the same text as `profilePath`.
  return found.map(([profileKey, profilePath, { sourceUri: _, ...datastore }]) => ({
    profilePath,
    profileKey,
    ...datastore,
  }));
}

async function listOnePerFolder(
  datasources: readonly string[],
  folderOf: (sourceUri: string) => string,
  listImports: ListImports,
  vaultId?: string,
): Promise<[key: string, folder: string, source: ImportedFrom][]> {
  const vault = await openImportVault(vaultId);
  const found = new Map<string, [key: string, folder: string, source: ImportedFrom]>();
  // Among rows for the same folder the last one noted wins, which is the one with the highest
  // `_id`. If `work/backup.edn` is a datastore and `work/newer.msgpack` is being imported, both
  // have the key of `work` and the datastore stays.
  const note = (source: ImportedFrom, { mayReplace }: { readonly mayReplace: boolean }) => {
    const folder = folderOf(source.sourceUri);
    // An empty folder must not reach `toFolderKey`, where `resolve` would turn it into the current
    // working directory.
    const key = folder && toFolderKey(folder);
    if (key && (mayReplace || !found.has(key))) found.set(key, [key, folder, source]);
  };
  for (const datastore of listDatastores(vault, datasources)) note(datastore, { mayReplace: true });
  for (const { importId, input } of listImports()) {
    // Both ids go through `toVaultId`, since an import may have been started with another spelling
    // of the same vault.
    if (!datasources.includes(input.datasourceName) || toVaultId(input.vaultId) !== toVaultId(vault.id)) {
      continue;
    }
    const running = {
      datastoreGuid: importId,
      datastoreName: input.datastoreName,
      datastoreStatus: "pending",
      sourceUri: deriveDatastoreSourceUri(input.source),
    };
    note(running, { mayReplace: false });
  }
  return [...found.values()].sort(([, , one], [, , other]) =>
    one.datastoreName.localeCompare(other.datastoreName),
  );
}

/**
 * Rows being deleted are still listed; those already deleted, without a source or matching
 * `IS_EMPTY_FAILURE` are not. The names travel as one JSON parameter, so the statement stays the
 * same however many there are.
 */
function listDatastores({ connect }: ImportVault, datasources: readonly string[]): ImportedFrom[] {
  return connect().all<ImportedFrom>(
    `SELECT guid AS datastoreGuid, name AS datastoreName, status AS datastoreStatus, source_uri AS sourceUri
     FROM datastore
     WHERE source_domain IN (SELECT value FROM json_each(?)) AND source_uri <> ''
       AND status <> 'deleted' AND NOT ${IS_EMPTY_FAILURE}
     ORDER BY _id`,
    JSON.stringify(datasources),
  );
}

/** The folder of a graph holds its backups, of which one was imported. */
function graphFolderOf(sourceUri: string): string {
  // `/roam/work/backup.edn` gives `/roam/work`, while a path without one of these endings is taken
  // as the folder itself.
  return /^\.(?:edn|msgpack|csv)$/i.test(extname(sourceUri)) ? dirname(sourceUri) : sourceUri;
}
