import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { NAMELESS_USER } from "../../../../shared/user-data/nameless-user.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { initializeVaultDatabase } from "../../database/vault/initialize-vault-database.ts";
import { vaultDatabasePath } from "../../database/vault/probe-vault-database.ts";
import { messageOf } from "../../libs/message-of.ts";
import { BootstrapError, type BootstrapErrorCode } from "./bootstrap-error.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import type { FirstLaunchResult } from "./bootstrap-result.ts";

/** An unreadable registry is a failure: taken for an empty one, it would be set up a second time. */
export function checkFirstLaunch(api: DatabaseAPI): boolean {
  bootstrapLogger.info("[Bootstrap] Checking for first launch");
  const userCount = api.get("actors.db").all("SELECT id FROM users LIMIT 1").length;
  const isFirstLaunch = userCount === 0;
  bootstrapLogger.info("[Bootstrap] First launch check complete", { isFirstLaunch, userCount });
  return isFirstLaunch;
}

/** Creates the first user with a vault. What a stop leaves undone after the rows, the next start makes up for. */
export async function setupFirstLaunch(
  api: DatabaseAPI,
  appDataPath: string,
  vaultName: string,
): Promise<FirstLaunchResult> {
  bootstrapLogger.info("[Bootstrap] Running first launch setup");
  const userId = `user-${randomUUID()}`;
  const vaultId = `vault-${randomUUID()}`;
  const dataPath = defaultVaultDataPath(appDataPath, vaultId);
  addUserWithVault(api, { userId, vaultId, vaultName, dataPath });
  await createFolder(dataPath, "vault data directory", "VAULT_DIRECTORY_CREATION_FAILED");
  bootstrapLogger.info("[Bootstrap] Vault data directory created");
  const databaseFolder = dirname(vaultDatabasePath(appDataPath, vaultId));
  await createFolder(databaseFolder, "vault database directory", "VAULT_DATABASE_DIRECTORY_CREATION_FAILED");
  bootstrapLogger.info("[Bootstrap] Vault database directory created");
  bootstrapLogger.info("[Bootstrap] Initializing vault database");
  await initializeVaultDatabase(api, vaultId);
  markVaultOpened(api, vaultId);
  bootstrapLogger.info("[Bootstrap] First launch setup complete", { userId, vaultId, dataPath });
  return {
    wasFirstLaunch: true,
    defaultUser: { id: userId, username: NAMELESS_USER.display_name },
    defaultVault: { id: vaultId, name: vaultName, path: dataPath },
  };
}

/** From now on a missing database is a loss, and no longer the rest of an interrupted first launch. */
export function markVaultOpened(api: DatabaseAPI, vaultId: string): void {
  api.get("actors.db").run("UPDATE vaults SET last_accessed_at = ? WHERE id = ?", Date.now(), vaultId);
}

export function defaultVaultDataPath(appDataPath: string, vaultId: string): string {
  return join(appDataPath, "vaults-data", vaultId);
}

interface FirstRows {
  readonly userId: string;
  readonly vaultId: string;
  readonly vaultName: string;
  readonly dataPath: string;
}

// Both or none: with a user alone, later starts would not count as the first and the vault would never come.
function addUserWithVault(api: DatabaseAPI, { userId, vaultId, vaultName, dataPath }: FirstRows): void {
  const actors = api.get("actors.db");
  const { email, first_name, last_name, display_name } = NAMELESS_USER;
  const now = Date.now();
  actors.transaction(() => {
    bootstrapLogger.info("[Bootstrap] Creating default user");
    actors.run(
      `INSERT INTO users (id, email, first_name, last_name, display_name, onboarded, onboarding_step,
         created_at, updated_at, active)
       VALUES (?, ?, ?, ?, ?, 0, 0, ?, ?, 1)`,
      userId,
      email,
      first_name,
      last_name,
      display_name,
      now,
      now,
    );
    bootstrapLogger.info("[Bootstrap] Default user created", { userId, displayName: display_name });
    // An earlier version deleted the user with the profile. Nobody could open the vaults without an owner.
    actors.run("UPDATE vaults SET owner_id = ?, active = 0 WHERE owner_id IS NULL", userId);
    bootstrapLogger.info("[Bootstrap] Creating default vault", {
      vaultId,
      dataPath,
      note: "Database path is computed: config/vaults/{vault-id}/{vault-id}.db",
    });
    actors.run(
      "INSERT INTO vaults (id, name, path, owner_id, active, created_at, updated_at) VALUES (?, ?, ?, ?, 1, ?, ?)",
      vaultId,
      vaultName,
      dataPath,
      userId,
      now,
      now,
    );
  });
}

async function createFolder(path: string, name: string, code: BootstrapErrorCode): Promise<void> {
  try {
    await mkdir(path, { recursive: true });
  } catch (error) {
    throw new BootstrapError([`Failed to create ${name}: ${path}`, `  Error: ${messageOf(error)}`], code, {
      cause: error,
    });
  }
}
