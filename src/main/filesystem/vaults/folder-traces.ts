import { QueryConnection } from "../../database/connection/query-connection.ts";
import { listKeptDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { readDatabase } from "../../database/vault/probe-vault-database.ts";

export interface FolderTraces {
  /** The names of datastore folders that belong to the vault, or lay in its folder when it got a new database. */
  readonly datastores: ReadonlySet<string>;
  /** Whether an import has ever left files there. */
  readonly hasImports: boolean;
  /** Whether the vault's folder has had a manifest. */
  readonly isMarked: boolean;
}

const MARK = "data_folder_marked";
const FORMER_FOLDER = "former_data_folder";

/** Projects, and what was derived from entries, have datastores of their own, but mostly no files. */
const HAS_IMPORTS = `
  SELECT 1 FROM datastore WHERE status NOT IN ('pending', 'failed') AND (
    source_domain <> 'project'
    OR guid IN (SELECT datastore_guid FROM event_import UNION ALL SELECT datastore_guid FROM event_update))`;

/** By what a vault's database knows the vault's folder. Nothing where there is none, or none that can be read. */
export function readFolderTraces(databasePath: string): FolderTraces | undefined {
  try {
    return readDatabase(databasePath, (database) => {
      const vault = new QueryConnection(database);
      const datastores = vault.all<{ guid: string }>("SELECT guid FROM datastore").map(({ guid }) => guid);
      const kept = listKeptDatastoreFolders(vault);
      return {
        datastores: new Set([...datastores, ...kept]),
        hasImports: kept.length > 0 || vault.get(HAS_IMPORTS) !== undefined,
        isMarked: vault.get("SELECT 1 FROM vault_settings WHERE key = ?", MARK) !== undefined,
      };
    });
  } catch {
    return undefined;
  }
}

/** From now on, a folder without a manifest isn't the vault's. */
export function noteFolderMarked(vault: QueryConnection): void {
  vault.run("INSERT OR IGNORE INTO vault_settings (key, value) VALUES (?, 1)", MARK);
}

/** For a vault that leaves the list, whose record goes: it may come back. Its own folder in the application's may move. */
export function noteFormerFolder(vault: QueryConnection, chosenPath = ""): void {
  vault.run("INSERT OR REPLACE INTO vault_settings (key, value) VALUES (?, ?)", FORMER_FOLDER, chosenPath);
}

/** The folder that a person had chosen for the vault before it left the list, or an empty text. Earlier versions noted none. */
export function readFormerFolder(databasePath: string): string | undefined {
  const sql = "SELECT value FROM vault_settings WHERE key = ?";
  try {
    return readDatabase(databasePath, (database) =>
      database.prepare<[string], string>(sql).pluck().get(FORMER_FOLDER),
    );
  } catch {
    return undefined;
  }
}
