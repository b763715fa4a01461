import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { setAsideDatabase } from "../../database/set-aside-database.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { keepDatastoreFolders, listDatastoreFolders } from "../../database/vault/kept-datastore-folders.ts";
import { findOldestMigrationBackup } from "../../database/vault/migration-backup-files.ts";
import { numberAfterAllEarlier } from "../../database/vault/number-after-all-earlier.ts";
import { probeVaultDatabase, vaultDatabasePath } from "../../database/vault/probe-vault-database.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { requireFolder } from "../../filesystem/guards/require-folder.ts";
import { requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import { messageOf } from "../../libs/message-of.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import { defaultVaultDataPath, markVaultOpened } from "./first-launch.ts";

interface Vault {
  readonly id: string;
  readonly name: string;
  readonly path: string;
  /** Missing as long as the vault never had a database. */
  readonly last_accessed_at: number | null;
}

/** What became of a vault whose database was gone. */
export interface VaultLoss {
  readonly vaultName: string;
  readonly dbPath: string;
  readonly dataPath: string;
  /** "copied": there is a copy, and the vault stays closed until somebody decides about it. */
  readonly outcome: "copied" | "emptied" | "failed";
  readonly reason?: string;
}

type FileState = "sound" | "missing" | "uninitialized";

/** Gives vaults a database again whose file is gone or holds nothing. A vault that fails does not stop the others. */
export async function recoverVaultDatabases(api: DatabaseAPI, appDataPath: string): Promise<VaultLoss[]> {
  const vaults = api
    .get("actors.db")
    .all<Vault>("SELECT id, name, path, last_accessed_at FROM vaults ORDER BY created_at, id");
  const losses: VaultLoss[] = [];
  for (const vault of vaults) {
    const loss = await recoverVaultDatabase(api, appDataPath, vault);
    if (loss) losses.push(loss);
  }
  return losses;
}

async function recoverVaultDatabase(
  api: DatabaseAPI,
  appDataPath: string,
  vault: Vault,
): Promise<VaultLoss | undefined> {
  const { id: vaultId, name: vaultName, path: dataPath } = vault;
  const dbPath = vaultDatabasePath(appDataPath, vaultId);
  const state = examineFile(vaultId, dbPath);
  if (state === "sound") return undefined;
  const texts = TEXTS[state];
  bootstrapLogger.warn(texts.found, { vaultId, vaultName, dbPath });
  const loss = { vaultName, dbPath, dataPath };
  try {
    // One that was in use has been moved, and would be taken for an empty vault.
    const isNew = !vault.last_accessed_at && dataPath === defaultVaultDataPath(appDataPath, vaultId);
    if (isNew) await mkdir(dataPath, { recursive: true });
    const hasCopy = findOldestMigrationBackup(dbPath) !== undefined;
    const folders = hasCopy ? [] : await listImports(vault, dbPath);
    await api.infra.connectionManager.closeConnection(vaultDatabaseNames(vaultId).blocks);
    // What nobody can read here may still be worth something to others.
    if (state === "uninitialized" && (hasCopy || vault.last_accessed_at)) setAsideDatabase(dbPath);
    if (hasCopy) return { ...loss, outcome: "copied" };
    await createEmptyDatabase(api, vaultId, dbPath, folders);
    bootstrapLogger.info(texts.recovered, { vaultId });
    return folders.length > 0 || vault.last_accessed_at ? { ...loss, outcome: "emptied" } : undefined;
  } catch (error) {
    const reason = messageOf(error);
    bootstrapLogger.error(texts.failed, { vaultId, error: reason });
    return { ...loss, outcome: "failed", reason };
  }
}

const TEXTS = {
  missing: {
    found: "[Bootstrap] Vault DB missing, recreating",
    recovered: "[Bootstrap] Missing vault DB recreated",
    failed: "[Bootstrap] Failed to recreate missing vault DB",
  },
  uninitialized: {
    found: "[Bootstrap] Found uninitialized vault DB, recovering",
    recovered: "[Bootstrap] Vault DB recovered",
    failed: "[Bootstrap] Failed to recover vault DB",
  },
};

function examineFile(vaultId: string, dbPath: string): FileState {
  if (!existsSync(dbPath)) return "missing";
  try {
    return probeVaultDatabase(dbPath).isUninitialized ? "uninitialized" : "sound";
  } catch (error) {
    bootstrapLogger.warn("[Bootstrap] Could not probe vault DB, skipping", {
      vaultId,
      error: messageOf(error),
    });
    return "sound";
  }
}

/** What the vault had imported, which its new database doesn't know. */
async function listImports(
  { id, path, last_accessed_at: lastAccessedAt }: Vault,
  databasePath: string,
): Promise<string[]> {
  // On a drive that is not connected now there may be imports, which could not be noted.
  if (lastAccessedAt) await requireVaultFolder({ id, path, databasePath });
  else await requireFolder(path);
  return listDatastoreFolders(path);
}

async function createEmptyDatabase(
  api: DatabaseAPI,
  vaultId: string,
  dbPath: string,
  folders: readonly string[],
): Promise<void> {
  await mkdir(dirname(dbPath), { recursive: true });
  await initializeVaultDatabase(api, vaultId, {
    overwrite: true,
    fill(connection) {
      numberAfterAllEarlier(connection);
      keepDatastoreFolders(connection, folders);
    },
  });
  markVaultOpened(api, vaultId);
}
