/*
 * Runs the recovery against two temporary vaults, with stubs in place of the threads, the pauses
 * and the datastore list. The first half opens a datastore's folder twice, before and after a
 * marker is written into it, and watches which vault the stubs are called with. The second half
 * recovers the other vault as a whole, with a list that comes back empty.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { InMemoryContextPersistence } from "../../../database/context/in-memory-context-persistence.ts";
import { createUserExecutionContext } from "../../../database/context/permission-templates.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { RewindRecovery, type RewindRecoveryServices } from "./rewind-recovery.ts";
import { markerOf } from "./testing/marker-of.ts";

const ACTIVE = "vault-1a";
const OTHER = "vault-2b";

it("settles an interrupted rewind in the vault whose folder it lies in, and disturbs nobody without one", async () => {
  const dbInfra = tempInfrastructure({}, ACTIVE!, OTHER!);
  const home = tempFolder();
  // Asking for the connection by file name comes first, so that both vaults have a database before
  // the recovery looks for one.
  const vaults = [ACTIVE!, OTHER!].map((id) => {
    dbInfra.connectionManager.getConnection(`${id}.db`);
    return { id, name: id, path: join(home, id), ownerId: "user-1", createdAt: 1, updatedAt: 1 };
  });
  const context = createUserExecutionContext(
    new InMemoryContextPersistence(),
    { publish() {} },
    { userId: "user-1", vaults },
  );
  const gate = getVaultCommitGate();
  // Looks at the gate while the work is under way, since it is free again by the time the step
  // returns.
  const reconcile = vi.fn(async ({ vaultId }: { vaultId: string }) => {
    expect(gate.isHeld(vaultId)).toBe(true);
    return [];
  });
  const settle = vi.fn();
  const recovery = new RewindRecovery({
    logger: OTelLoggerFactory.getLogger("test"),
    dbInfra,
    contextService: { getActiveUserContext: async () => context },
    threads: { reconcile },
    pauses: { settle },
    datastores: { listDatastores: async () => [] },
  } as unknown as RewindRecoveryServices);

  // Lies below the second vault's path, so taking the first vault of the context would show up in
  // the expectations.
  const folder = join(home, OTHER!, "datastores", "mail");
  mkdirSync(folder, { recursive: true });
  // Taken off the instance on purpose: the steps are arrow functions and keep their `this`.
  const { openSteps } = recovery;
  await openSteps.reconcileRewindJournalsOnDatastoreOpen(folder, "mail");
  // The folder has no marker yet, so the step returns before it looks for a vault.
  expect(reconcile).not.toHaveBeenCalled();
  writeFileSync(join(folder, ".rewind-commit-attempt.json"), JSON.stringify(markerOf("mail")));
  await openSteps.reconcileRewindJournalsOnDatastoreOpen(folder, "mail");
  // The outer array also fixes the number of calls: one, from the second opening.
  expect(reconcile.mock.calls).toMatchObject([[{ vaultId: OTHER, datastoreGuid: "mail" }]]);
  expect(gate.isHeld(OTHER!)).toBe(false);
  expect(settle.mock.calls).toMatchObject([[{ id: OTHER }, "mail"]]);

  // Beyond the first page of the list.
  const db = dbInfra.connectionManager.getConnection(`${ACTIVE}.db`);
  // Recovering a whole vault reads its `datastore` table, which the opening step above did not
  // need.
  createVaultTables(db);
  addRow(db, "datastore", { guid: "notes", datasource: addRow(db, "datasource", {}) });
  await recovery.recoverVault(ACTIVE!);
  // The stubbed list is empty, so "notes" can only have come from the table itself.
  expect(settle.mock.lastCall).toMatchObject([{ id: ACTIVE }, "notes"]);
});
