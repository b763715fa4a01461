/*
 * Selects a vault for recovery and checks what is published and which datastores are discarded.
 * Each test fills two databases, the vault with datastores and the event store with operations,
 * because the scan draws its conclusions from both. The functions handed to the recovery write
 * into shared lists, which are emptied before each test. The list of active imports and the switch
 * that breaks the event store are read at the moment of each call, so a test can change them
 * between or during scans.
 */
import { beforeEach, expect, it } from "vitest";
import { ImportInterruptedSchema } from "../../../../../../shared/imports/import-events.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import { tempInfrastructure } from "../../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import type { ActiveImport } from "../active-import.ts";
import { RECOVERY_RETRY_CAP, RecoveryMetadataKey } from "./recovery-metadata.ts";
import { VaultRecovery } from "./vault-recovery.ts";

const VAULT = "vault-1a";

let vault: QueryConnection;
let eventStore: QueryConnection;
/**
 * Makes only the raw connection to the event store throw; the vault stays readable, so a scan sees
 * half of the picture.
 */
let isEventStoreBroken: boolean;
let active: ActiveImport[];
let recovery: VaultRecovery;
let told: Record<string, unknown>[];
let discarded: string[];

beforeEach(async () => {
  const infrastructure = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeVaultDatabase(api, VAULT);
  vault = api.vault(VAULT);
  // The operations table has to exist before a test can add rows to it.
  await infrastructure.migrationManager.migrate("eventstore.db", "eventstore");
  eventStore = infrastructure.connectionManager.getConnection("eventstore.db");
  isEventStoreBroken = false;
  active = [];
  told = [];
  discarded = [];
  recovery = new VaultRecovery({
    logger: OTelLoggerFactory.getLogger("test"),
    imports: { listAll: () => active },
    // Type and payload are flattened into one object, so that tests can filter and match on both
    // alike.
    publish: (type, payload) => void told.push({ type, ...payload }),
    getConnectionManager: () => ({
      getConnection: () => vault,
      getRawConnection: () => {
        if (isEventStoreBroken) throw new Error("disk I/O error");
        return eventStore.raw;
      },
    }),
    discardFailedImport: async (_vaultId, { datastoreGuid }) => void discarded.push(datastoreGuid),
  });
});

const datasource = () => addRow(vault, "datasource", {});
/**
 * The name equals the guid, and each datastore gets a datasource row of its own.
 */
const addDatastore = (guid: string, status = "pending", values: object = {}) =>
  addRow(vault, "datastore", { guid, status, name: guid, datasource: datasource(), ...values });

/**
 * The vault is written here as "1a", although the tests select "vault-1a". Operations stored under
 * the short form must be found as well.
 */
function addOperation(correlation: string, type: string, data: object = {}, vaultId = "1a"): void {
  const operation = { correlation, type, status: "running", started_at: 1, vault_id: vaultId };
  addRow(eventStore, "operations", { ...operation, data: JSON.stringify(data) });
}

/**
 * Keeps the order of publishing, which the expectations below rely on.
 */
const idsOf = (type: string) => told.filter((event) => event.type === type).map(({ importId }) => importId);

it("tells once of each import that was cut off, and of none that goes on", async () => {
  const metadata = createQueryBuilderDatastoreMetadataKv(vault);
  const first = addDatastore("first", "pending", { source_domain: "chatgpt", source_uri: "/home/ann/chats" });
  for (const _ of ["a", "b"]) addRow(vault, "block", { datastore: first, container: null, root_id: null });
  const retried = addDatastore("retried", "pending", { source_domain: "readwise", source_uri: "" });
  // Ties the datastore to the operation "second-try" added below. Both describe the same import,
  // so it must be told once, under that id and not under the guid.
  metadata.write(retried, RecoveryMetadataKey.LAST_RETRY_IMPORT_ID, "second-try");
  // The count stands at the cap already, which is why this datastore is told with retryExhausted
  // set.
  metadata.write(retried, RecoveryMetadataKey.RETRY_COUNT, String(RECOVERY_RETRY_CAP));
  addDatastore("going-on");
  addDatastore("whole", "active");
  addOperation("second-try", "update", { datastoreGuid: "retried" });
  addOperation("going-on", "import");
  addOperation("update-1", "update", { datastoreGuid: "whole", datastoreName: "Whole" });
  addOperation("reparse-1", "reparse");
  // This import has no datastore, so the operation alone must be enough to tell of it.
  addOperation("never-begun", "import", { datasourceName: "ics-calendar" });
  addOperation("whole", "import");
  // Neither an operation of another vault nor a deletion may show up among what is told.
  addOperation("elsewhere", "update", {}, "vault-2b");
  addOperation("deletion", "datastore.delete");

  // Not awaited yet, so that the list of active imports changes while the scan is under way. The
  // scan has to ask for it late enough to see "going-on" there.
  const scan = recovery.handleVaultSelectedForRecovery(VAULT);
  // The user may be faster than the scan.
  active = [{ importId: "going-on", input: {} } as ActiveImport];
  await scan;
  expect(idsOf("import:v2:failed")).toEqual(["first", "second-try", "never-begun"]);
  expect(idsOf("update:v2:failed")).toEqual(["update-1"]);
  expect(idsOf("reparse:v2:failed")).toEqual(["reparse-1"]);
  // It was cut off when nothing but the news of it was missing.
  expect(idsOf("import.completed")).toEqual(["whole"]);
  // The first two events belong to "first", which was never retried, and to "retried", which is at
  // the cap.
  expect(told.map(({ retryExhausted }) => retryExhausted).slice(0, 2)).toEqual([false, true]);
  expect(told[0]).toMatchObject({ datastoreId: first, source: "/home/ann/chats", blockCount: 2 });
  expect(told[1]).toMatchObject({ datastoreId: retried, source: "readwise", blockCount: 0 });
  expect(told).toContainEqual(
    expect.objectContaining({ importId: "never-begun", datasourceName: "ics-calendar" }),
  );
  // Three datastores are pending: "first", "retried" and "going-on". The last is active, which
  // leaves two interrupted; "whole" is not examined.
  expect(told.at(-1)).toMatchObject({ vaultId: VAULT, examined: 3, interrupted: 2, ignored: 0 });
  const failures = told.filter(({ type }) => String(type).endsWith(":failed"));
  for (const event of failures) expect(ImportInterruptedSchema.parse(event)).toBeTruthy();

  told = [];
  // A vault whose scan has succeeded is not scanned again, so not even the summary is published a
  // second time.
  await recovery.handleVaultSelectedForRecovery(VAULT);
  expect(told).toEqual([]);
});

it("clears away what failed imports have left, but nothing of those that were cut off", async () => {
  for (const guid of ["failed", "cancelled", "killed", "failed-then-killed", "killed-then-failed"]) {
    addDatastore(guid);
  }
  // An operation with a datastoreGuid in its data is a later attempt, stored as an update under an
  // id of its own. Without one, the correlation is itself the guid of the datastore.
  const addEnd = (correlation: string, status: string, started_at: number, data: object = {}) =>
    addRow(eventStore, "operations", {
      correlation,
      status,
      started_at,
      vault_id: VAULT,
      type: "datastoreGuid" in data ? "update" : "import",
      data: JSON.stringify(data),
    });
  // A failure with this reason was recorded because the import was cut off, so it must not lead to
  // clearing away.
  const interrupted = { reason: "interrupted" };
  addEnd("failed", "failed", 1, { error: { message: "database or disk is full" } });
  addEnd("cancelled", "cancelled", 1);
  addEnd("killed", "failed", 1, interrupted);
  // The latest attempt decides. Here a failure at 1 is followed by a run at 2 that never ended, so
  // the datastore counts as interrupted and is kept.
  addEnd("failed-then-killed", "failed", 1);
  addEnd("second-try", "running", 2, { datastoreGuid: "failed-then-killed" });
  // The other way round: cut off at 1 but failed in earnest at 2, so what it has left may go.
  addEnd("killed-then-failed", "failed", 1, interrupted);
  addEnd("other-try", "failed", 2, { datastoreGuid: "killed-then-failed" });
  await recovery.handleVaultSelectedForRecovery(VAULT);
  // Sorted, because the order of discarding is not part of what is promised.
  expect(discarded.toSorted()).toEqual(["cancelled", "failed", "killed-then-failed"]);
  expect(idsOf("import:v2:failed")).toEqual(["killed", "failed-then-killed"]);
});

it("tells of all that were waiting, however many they are", async () => {
  for (let index = 0; index < 250; index += 1) addOperation(`${index}`, "import", { inboxDispatched: true });
  // Has no inboxDispatched, only a priorityTier of "auto", and must still be told as dispatched
  // from the inbox: 250 and this one make 251.
  addOperation("of an earlier version", "import", { priorityTier: "auto" });
  await recovery.handleVaultSelectedForRecovery(VAULT);
  // Counting distinct ids makes sure that repeated events cannot stand in for imports that were
  // left out.
  expect(new Set(idsOf("import:v2:failed")).size).toBe(251);
  expect(told.filter(({ inboxDispatched }) => inboxDispatched)).toHaveLength(251);
});

it("looks again at the next selection when it could not see everything, but not for ever", async () => {
  addDatastore("first");
  isEventStoreBroken = true;
  // Runs one selection more than the cap. The last one must do nothing, so there are as many
  // events as the cap and not one more.
  for (let selection = 0; selection <= RECOVERY_RETRY_CAP; selection += 1) {
    await recovery.handleVaultSelectedForRecovery(VAULT);
  }
  expect(idsOf("import:v2:failed")).toHaveLength(RECOVERY_RETRY_CAP);
  // The equal length also shows that no summary is published while the event store cannot be read.
  expect(told).toHaveLength(RECOVERY_RETRY_CAP);
});
