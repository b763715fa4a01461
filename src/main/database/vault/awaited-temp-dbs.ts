import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import { vaultDatabaseNames } from "../vault-names.ts";

const COMPANION_ENDING = /-(?:wal|shm|journal)$/;

/**
 * Tells which files are temporary databases of imports from which something is still to be derived. Some vaults are not
 * opened for weeks. While a vault can't be asked, every database counts.
 */
export function createTempDbGuard(
  connectionManager: Pick<ConnectionManager, "getDatabasePath">,
): (path: string) => boolean {
  let awaited: ReadonlySet<string> | undefined;
  return (path) => {
    const databasePath = path.replace(COMPANION_ENDING, "");
    if (!databasePath.endsWith(".sqlite")) return false;
    try {
      awaited ??= new Set(listVaultDatabases(connectionManager).flatMap(readAwaitedPaths));
      return awaited.has(databasePath);
    } catch {
      return true;
    }
  };
}

function listVaultDatabases(connectionManager: Pick<ConnectionManager, "getDatabasePath">): string[] {
  const folder = dirname(dirname(connectionManager.getDatabasePath(vaultDatabaseNames("0").blocks)));
  const vaults = existsSync(folder) ? readdirSync(folder) : [];
  return vaults.map((name) => join(folder, name, `${name}.db`)).filter((path) => existsSync(path));
}

function readAwaitedPaths(vaultDatabasePath: string): string[] {
  const vault = new Database(vaultDatabasePath, { readonly: true, fileMustExist: true });
  try {
    const hasTable = vault.prepare("SELECT 1 FROM sqlite_master WHERE name = 'tempdb_registration'").get();
    if (!hasTable) return [];
    return vault.prepare<[], string>("SELECT tempdb_path FROM tempdb_registration").pluck().all();
  } finally {
    vault.close();
  }
}
