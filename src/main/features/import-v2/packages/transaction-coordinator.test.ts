/*
 * Runs the transaction coordinator against real folders, a real temporary database and a temporary
 * vault, and replaces single methods where a step has to fail. `preparedImport` brings each test
 * to the state `prepared`, with one file that a rollback must remove. The tests then cover a
 * commit, a failed commit, a rollback with failing steps, and calls in the wrong state.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { openTempVault } from "../blocks/testing/open-temp-vault.ts";
import { openTempDatabase } from "../framework/testing/open-temp-database.ts";
import { EventPackageManager } from "./event-package-manager.ts";
import { TransactionCoordinator } from "./transaction-coordinator.ts";

const OPTIONS = { statistics: emptyImportStatistics() };

async function preparedImport() {
  const folder = tempFolder();
  const manager = new EventPackageManager(folder);
  const event = await manager.createEventPackage("import-1", {
    datastoreGuid: "mail",
    datasourceName: "mbox",
    importType: "import",
  });
  const tempDb = await openTempDatabase();
  const created = join(folder, "created.txt");
  writeFileSync(created, "by the import");
  // Only recorded effects are undone. This one entry accounts for the `rolledBack: 1` expected
  // further down.
  await tempDb.recordEffect({ effectType: "file_create", targetId: created, filePath: created });
  // By default the participant really closes the database; a test that replaces the mock's
  // behaviour also replaces that.
  const participant = { close: vi.fn(async () => tempDb.close()) };
  const coordinator = new TransactionCoordinator(manager, await openTempVault());
  // The third argument hands over the open database. Without it the coordinator would skip the
  // undoing and `created` would stay.
  await coordinator.prepare(participant, event, tempDb);
  return { coordinator, created, event, manager, participant };
}

it("commits the package before it lets go of the temporary database", async () => {
  const { coordinator, created, event, manager, participant } = await preparedImport();
  participant.close.mockImplementation(async () => {
    expect(existsSync(manager.getCommittedEventDir("mail", 1))).toBe(true);
    // A failed close is just logged, so the commit below still has to resolve.
    throw new Error("file in use");
  });
  await coordinator.commit(OPTIONS);
  expect(participant.close).toHaveBeenCalledWith("import-1", true);
  expect(existsSync(created)).toBe(true);
  // The package has left its working folder, while the file that the import created stays.
  expect(existsSync(event.basePath)).toBe(false);
  await expect(coordinator.rollback("too late")).rejects.toThrow("Cannot rollback committed transaction");
});

it("undoes what the import did when the package can't be committed", async () => {
  const { coordinator, created, event, manager, participant } = await preparedImport();
  // The spy keeps the package from being committed, so the coordinator itself starts the rollback,
  // and the caller still gets the first error.
  vi.spyOn(manager, "commitEventPackage").mockRejectedValue(new Error("disk full"));
  await expect(coordinator.commit(OPTIONS)).rejects.toThrow("disk full");
  expect(coordinator.getState()).toBe("rolled_back");
  expect(coordinator.getLastRollbackResult()).toMatchObject({ rolledBack: 1, errors: [] });
  expect(participant.close).toHaveBeenCalledOnce();
  // The filter keeps the paths that still exist, so an empty list means that both the created file
  // and the package folder are gone.
  expect([created, event.basePath].filter(existsSync)).toEqual([]);
});

it("goes on with a rollback after failures, and tells all of them", async () => {
  const { coordinator, event, manager, participant } = await preparedImport();
  participant.close.mockRejectedValue(new Error("file in use"));
  vi.spyOn(manager, "rollbackEventPackage").mockRejectedValue(new Error("no right"));
  // The lines follow the order of the steps: the database is closed before the package is rolled
  // back, and the first failure does not prevent the second step.
  await expect(coordinator.rollback("cancelled")).rejects.toThrow(
    "Rollback completed with errors:\n" +
      "Failed to close temp database: file in use\nFailed to rollback event package: no right",
  );
  expect(manager.rollbackEventPackage).toHaveBeenCalledWith(event, "cancelled");
  // The failed rollback has ended in `rolled_back` nevertheless, so repeating it does nothing and
  // a reset is allowed.
  await coordinator.rollback("again");
  coordinator.reset();
  expect(coordinator.getState()).toBe("idle");
});

it("refuses steps that are out of order", async () => {
  const { coordinator, event, participant } = await preparedImport();
  await expect(coordinator.prepare(participant, event)).rejects.toThrow(
    "Cannot prepare transaction in state: prepared",
  );
  // `reset` throws at once instead of returning a rejected promise, hence the wrapping function.
  expect(() => coordinator.reset()).toThrow("Cannot reset transaction in state: prepared");
  // The state is checked before the manager is used, so its folder need not exist.
  const fresh = new TransactionCoordinator(new EventPackageManager("/nowhere"));
  await expect(fresh.commit(OPTIONS)).rejects.toThrow("Cannot commit transaction in state: idle");
});
