/*
 * Checks how long upkeep steps aside for imports, and which running operations make it do so. The
 * tests write rows straight into the operations table of a temporary event store, move the clock
 * forward and ask the deferral again. Its answers change what it remembers, so the order of the
 * questions within a test matters.
 */
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { ImportDeferral, MAINTENANCE_MAX_IMPORT_DEFER_MS } from "./import-deferral.ts";

const VAULT = "vault-1a";

let dbInfra: DatabaseInfrastructure;
let eventStore: QueryConnection;
let deferral: ImportDeferral;

beforeEach(async () => {
  dbInfra = tempInfrastructure();
  await dbInfra.migrationManager.migrate("eventstore.db", "eventstore");
  eventStore = dbInfra.connectionManager.getConnection("eventstore.db");
  deferral = new ImportDeferral({ logger: OTelLoggerFactory.getLogger("test"), dbInfra });
  // Timers stay real, so nothing that awaits the database hangs; the clock moves only when a test
  // sets it.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
});

function startOperation(type: string, startedAt = Date.now(), vaultId = VAULT): void {
  const operation = { correlation: `${type}-${vaultId}`, type, status: "running" };
  addRow(eventStore, "operations", { ...operation, vault_id: vaultId, started_at: startedAt });
}

const finishAll = () => eventStore.run("UPDATE operations SET status = 'completed'");
const isDeferred = (passKey = "compaction") => deferral.shouldDeferMaintenanceForImport(passKey, VAULT);
const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);

it("lets one pass through when an import lasts too long, then waits anew", () => {
  startOperation("import");
  expect(isDeferred()).toBe(true);
  // Exactly 14,400,000 ms have gone by, and the cap is inclusive, so compaction still waits. The
  // reconciler asks for the first time here and starts a window of its own.
  pass(MAINTENANCE_MAX_IMPORT_DEFER_MS);
  expect(isDeferred("reconciler")).toBe(true);
  expect(isDeferred()).toBe(true);
  pass(1);
  expect(isDeferred()).toBe(false);
  // The reconciler has waited for 1 ms, since windows are kept for each pass and vault.
  expect(isDeferred("reconciler")).toBe(true);
  // Being let through has removed the start time, so this question opens a new window.
  expect(isDeferred()).toBe(true);
});

it("begins to count anew after a pause between imports and when a vault is opened", () => {
  startOperation("import");
  expect(isDeferred()).toBe(true);
  pass(MAINTENANCE_MAX_IMPORT_DEFER_MS + 1);
  // Without the reset, the next question would find a wait beyond the cap and let the pass
  // through.
  deferral.resetMaintenanceImportDeferWindows();
  expect(isDeferred()).toBe(true);
  pass(MAINTENANCE_MAX_IMPORT_DEFER_MS + 1);
  // The question after this finds nothing running and forgets the old start. Otherwise the update
  // would inherit a wait that is already too long.
  finishAll();
  expect(isDeferred()).toBe(false);
  startOperation("update");
  expect(isDeferred()).toBe(true);
});

// The deletion that was cut off is still marked as running, but began in the first moments of 1970
// and is too old to count. Dropping the table makes the query throw, which is answered with false.
it.each([
  ["an update", () => startOperation("update"), true],
  ["a reparse", () => startOperation("reparse"), true],
  ["a deletion", () => startOperation("datastore.delete"), true],
  ["a deletion that a crash has cut off", () => startOperation("datastore.delete", 1), false],
  ["an export", () => startOperation("export"), false],
  ["an import into another vault", () => startOperation("import", Date.now(), "vault-2b"), false],
  ["an event store that can't be read", () => eventStore.run("DROP TABLE operations"), false],
])("knows whether %s changes datastores of the vault", (_, happen, isInFlight) => {
  happen();
  expect(deferral.isDatastoreMutationInFlight(VAULT)).toBe(isInFlight);
});
