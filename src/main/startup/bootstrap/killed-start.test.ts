/*
 * Starts the application in child processes, has them killed at chosen moments, starts them again
 * and then examines the files on the disk. One test interrupts the first launch, the other the
 * upgrade of an old vault. The cases run side by side, each in a folder of its own, and the moment
 * is given to each check as its message, so that a failure tells which one it was.
 */
import { spawn } from "node:child_process";
import { cpSync, existsSync, readdirSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { fillEarlyVault } from "../../database/vault/migrations/testing/early-vault.ts";
import { earlyVault, openVault } from "../../database/vault/migrations/testing/open-vault.ts";
import { readDatabase, vaultDatabasePath } from "../../database/vault/probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../database/vault/schema/vault-schema-version.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { actorsDatabasePath } from "../migration/detect-vault-migrations.ts";

/**
 * Every case needs two full starts, so the limit is 120,000 ms, or two minutes.
 */
const SLOW = { timeout: 120_000 };

/** Starts the application in a process of its own and answers how that ended. */
function start(folder: string, killedAt?: string): Promise<number | string | null> {
  const script = join(import.meta.dirname, "testing/start-once.ts");
  const parameters = killedAt === undefined ? [folder] : [folder, killedAt];
  // Runs under the same Node binary as the test. Only the error stream is passed on, so that a
  // crash of the child can be read in the test output.
  const child = spawn(process.execPath, [script, ...parameters], { stdio: ["ignore", "ignore", "inherit"] });
  // Node reports either a signal or an exit code and null for the other, so a killed process gives
  // "SIGKILL" and an ordinary end gives a number such as 0.
  return new Promise((resolve) => child.on("exit", (code, signal) => resolve(signal ?? code)));
}

function readRegistry(folder: string) {
  return readDatabase(actorsDatabasePath(folder), (actors) => ({
    users: actors.prepare("SELECT display_name, active FROM users").all(),
    vaults: actors
      .prepare<[], { id: string; path: string }>("SELECT id, name, path, active FROM vaults")
      .all(),
  }));
}

it(
  "can be killed anywhere in its first start: the next one has one user and one working vault",
  SLOW,
  async () => {
    // Follows the order of a first start, from before the registry exists to the last message. A
    // stop inside the transaction leaves neither user nor vault, so the next start is again a
    // first one. A stop after it leaves both rows, and the next start has to complete the folders
    // and the database.
    const moments = [
      "[Bootstrap] actors.db does not exist",
      "CREATE TABLE IF NOT EXISTS vaults",
      "[Bootstrap] actors.db created successfully",
      "[Bootstrap] Persisting app-level",
      "INSERT INTO users",
      "[Bootstrap] Vault data directory created",
      "[Bootstrap] Initializing vault database",
      "CREATE TABLE IF NOT EXISTS block",
      "[Bootstrap] First launch setup complete",
    ];
    const folders = tempFolder();
    await Promise.all(
      moments.map(async (moment, index) => {
        const folder = join(folders, String(index));
        // Also proves that the moment was reached: a start that never came to it would not end by
        // this signal.
        expect(await start(folder, moment), moment).toBe("SIGKILL");
        expect(await start(folder), moment).toBe(0);

        const { users, vaults } = readRegistry(folder);
        // Exactly one row each, as a setup that ran twice would show up as a second user or vault.
        expect(users, moment).toEqual([{ display_name: "Default User", active: 1 }]);
        expect(vaults, moment).toMatchObject([{ name: "My Vault", active: 1 }]);
        const { id, path } = vaults[0]!;
        // The data folder is made after the rows, so a stop in between leaves a vault whose folder
        // the next start has to create.
        expect(existsSync(path), moment).toBe(true);
        const vault = openVault(vaultDatabasePath(folder, id));
        expect(vault.get("PRAGMA user_version"), moment).toEqual({
          user_version: CURRENT_VAULT_SCHEMA_VERSION,
        });
        expect(vault.all("SELECT * FROM block"), moment).toEqual([]);
      }),
    );
  },
);

it(
  "can be killed anywhere while it upgrades a vault: the next start finishes it with all rows",
  SLOW,
  async () => {
    // Serves as the template: one finished start, copied for each case instead of being repeated.
    const original = join(tempFolder(), "original");
    expect(await start(original)).toBe(0);
    const { id } = readRegistry(original).vaults[0]!;
    // An early database takes the place of the new one at the same path, so the next start finds a
    // vault to upgrade.
    rmSync(vaultDatabasePath(original, id));
    const early = earlyVault(4, vaultDatabasePath(original, id));
    fillEarlyVault(early);
    // Read before any upgrade, as the measure for what must still be there afterwards.
    const texts = early.all("SELECT _id, content FROM block");
    // Closed before the folder is copied, so that no open connection holds back changes from the
    // copies.
    early.raw.close();

    const moments = [
      "MigrationPipelineStep: Running migration pipeline",
      "Migration pipeline starting",
      '"version":8',
      '"version":23',
      "Migration pipeline finished",
      "MigrationPipelineStep: All migrations completed",
    ];
    await Promise.all(
      moments.map(async (moment, index) => {
        // A sibling such as "original-0", since Node refuses to copy a folder into itself.
        const folder = `${original}-${index}`;
        cpSync(original, folder, { recursive: true });
        const dbPath = vaultDatabasePath(folder, id);
        expect(await start(folder, moment), moment).toBe("SIGKILL");
        expect(await start(folder), moment).toBe(0);

        const copies = readdirSync(dirname(dbPath)).filter((name) => name.includes("backup"));
        // Only an upgrade deletes its copy, and that one had no time for it.
        expect(copies, moment).toHaveLength(moment === "Migration pipeline finished" ? 1 : 0);
        const vault = openVault(dbPath);
        expect(vault.get("PRAGMA user_version"), moment).toEqual({
          user_version: CURRENT_VAULT_SCHEMA_VERSION,
        });
        // The same ids and contents as before: no row was lost or doubled by the interrupted
        // upgrade.
        expect(vault.all("SELECT _id, content FROM block"), moment).toEqual(texts);
      }),
    );
  },
);
