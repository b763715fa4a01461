/*
 * Runs the whole bootstrap on a real temporary folder and puts one obstacle after another in its
 * way: a missing directory, a file that is no database, a database with other tables. Each
 * obstacle is removed before the next call with the same options, so the test also shows that a
 * failed run does not block the following one. The last run succeeds and its services are compared
 * with what the first launch wrote.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished, vi } from "vitest";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { actorsDatabasePath } from "../migration/detect-vault-migrations.ts";
import { bootstrapInfrastructure } from "./bootstrap-infrastructure.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import { provideTestShell } from "./testing/test-shell.ts";

it("tells what the user can do, and can be repeated once that is done", async () => {
  vi.spyOn(bootstrapLogger, "error").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  const folder = tempFolder();
  const options = provideTestShell(folder);
  // The platform shell is shared by the whole process, so it is taken back when the test ends.
  onTestFinished(() => providePlatformShell(undefined));

  // Only the parent exists, so the check reports its child "database". The outer error carries the
  // advice for the user, the cause keeps the code of the step that failed.
  mkdirSync(join(folder, "config"));
  await expect(bootstrapInfrastructure(options)).rejects.toMatchObject({
    name: "BootstrapError",
    code: "BOOTSTRAP_ERROR",
    severity: "fatal",
    userMessage: expect.stringContaining(folder),
    cause: {
      code: "PATH_VALIDATION_FAILED",
      message: [
        "Bootstrap path validation failed:",
        `  • database directory does not exist: ${folder}/config/database`,
      ]
        .join("\n\n")
        .concat("\n  Description: System database storage directory\n  Required: Yes"),
    },
  });

  mkdirSync(join(folder, "config/database"));
  // The file has content, so it counts as an existing registry and fails when it is opened.
  writeFileSync(
    actorsDatabasePath(folder),
    "no database, but a text that is long enough to be read".repeat(9),
  );
  await expect(bootstrapInfrastructure(options)).rejects.toMatchObject({
    severity: "fatal",
    userMessage: expect.stringContaining(`damaged: ${actorsDatabasePath(folder)}`),
    cause: { code: "ACTORS_DB_CONNECTION_FAILED" },
  });

  rmSync(actorsDatabasePath(folder));
  // This one is a valid SQLite file: it is refused for the tables it holds, not for being
  // unreadable.
  const foreign = new Database(actorsDatabasePath(folder));
  foreign.exec("CREATE TABLE film (title TEXT)");
  foreign.close();
  await expect(bootstrapInfrastructure(options)).rejects.toMatchObject({
    severity: "fatal",
    userMessage: expect.stringContaining("another program"),
  });

  // An empty file without any vaults beside it counts as the rest of a killed first launch, so a
  // registry is created over it.
  writeFileSync(actorsDatabasePath(folder), "");
  const { contextInfra, database, filesystem, firstLaunch } = await bootstrapInfrastructure(options);
  // After a success the open connections belong to the caller; the bootstrap closes them itself
  // only when it fails.
  onTestFinished(async () => {
    await database.connectionManager.closeAllConnections();
    database.quotaEnforcer.destroy();
  });
  const user = await contextInfra.contextService.getActiveUserContext();
  expect(user).toMatchObject({
    actorId: firstLaunch.defaultUser?.id,
    activeVault: { name: "My Vault", path: firstLaunch.defaultVault?.path },
  });
  expect(await filesystem.vaultService.getActiveVault(user.actorId)).toMatchObject(firstLaunch.defaultVault!);
});
