/*
 * Takes the file system through its whole life in one test, because the module keeps its state for
 * the process. Failures come first, then the first successful build, then a later call that gets
 * the same object, and finally a write that is followed through events, providers and hasher.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { addUser, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { VaultDatabaseSQLite } from "../../database/vault/vault-database-sqlite.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { getFileSystemInfrastructure, initializeFileSystem } from "./initialize-file-system.ts";

it("builds one working file system for the process, once there is a register of vaults", async () => {
  const api = await tempActorsDatabase();
  addUser(api, "anna");
  const vaults = new VaultDatabaseSQLite(api.infra.connectionManager);
  const folder = tempFolder();
  const config = { appEnv: { getPath: (name: string) => join(folder, name) } };
  const eventBus = new CentralEventBus();

  // Has to run before the first successful build, after which a missing database no longer
  // matters.
  expect(() => initializeFileSystem(eventBus, config, undefined)).toThrow(
    "Vault database not provided to initializeFileSystem",
  );
  expect(getFileSystemInfrastructure).toThrow("not been initialized");
  const fileSystem = initializeFileSystem(eventBus, config, vaults);
  // Building creates no folder for the user's data.
  expect(existsSync(join(folder, "userData"))).toBe(false);
  expect(initializeFileSystem(new CentralEventBus(), {}, undefined)).toBe(fileSystem);
  expect(getFileSystemInfrastructure()).toBe(fileSystem);

  const { vaultService, vfs, fai, watcherSupport } = fileSystem;
  const heard: unknown[] = [];
  eventBus.subscribe("filesystem:write", ({ data }) => heard.push(data));
  const { id, path } = await vaultService.createVault("anna", "Notes");
  await fai.write("vault", `vault://${id}/a.md`, "text");
  expect(existsSync(join(path, "a.md"))).toBe(true);
  expect(heard).toHaveLength(1);
  // The same file is reached through two providers, since a new vault's folder lies in
  // "vaults-data" below the user data.
  expect(await vfs.read(`app://vaults-data/${id}/a.md`)).toBe("text");
  // The "system" provider takes the absolute path that follows the scheme.
  expect(await watcherSupport.computeHash(`system://${path}/a.md`)).toMatch(/^982d9e3e/);
});
