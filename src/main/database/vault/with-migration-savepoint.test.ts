/*
 * Runs three pieces of work against one vault: one that succeeds, one that fails and one that
 * fails beyond undoing. The row of the first must outlast the second.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "./testing/temp-vault.ts";
import { withMigrationSavepoint } from "./with-migration-savepoint.ts";

it("leaves no trace of failed work, and says so when that is impossible", () => {
  const vault = tempVault();
  const datasources = () => vault.all("SELECT name FROM datasource");
  withMigrationSavepoint(vault, "kept", () => void addRow(vault, "datasource", { name: "mail" }));
  const fail = () => {
    addRow(vault, "datasource", { name: "files" });
    throw new Error("disk full");
  };
  expect(() => withMigrationSavepoint(vault, "undone", fail)).toThrow(/^disk full$/);
  // An outermost savepoint opens a transaction, and rolling back to it doesn't end that: the
  // release afterwards does.
  expect(vault.raw.inTransaction).toBe(false);
  expect(datasources()).toEqual([{ name: "mail" }]);

  const failAfterCommit = () => {
    // Committing removes the savepoint, so the rollback finds none named `lost`.
    vault.raw.exec("COMMIT");
    throw new Error("disk full");
  };
  expect(() => withMigrationSavepoint(vault, "lost", failAfterCommit)).toThrow(
    "Migration savepoint rollback failed after error: disk full; rollback error: no such savepoint: lost",
  );
});
