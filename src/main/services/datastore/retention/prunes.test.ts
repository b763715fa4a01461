import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { DatastoreEventType } from "../../../../../shared/channels/datastore.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { OperationGuard } from "../deletion/operation-guard.ts";
import { MaintenanceState } from "../maintenance/maintenance-state.ts";
import { PackageWorker } from "../packages/package-worker.ts";
import { SnapshotPrunes, type SnapshotPrunesServices } from "./snapshot-prunes.ts";
import { TailPrunes, type TailPrunesServices } from "./tail-prunes.ts";
import { createVerifiedDatastore, type PrunableDatastore, SNAPSHOT } from "./testing/prunable-datastore.ts";

OTelLoggerFactory.setLogLevel("error");

const VAULT = "vault-1a";
/**
 * Reclaimed sizes are expected as multiples of this, so the tests hold whatever the size of the
 * fixture's snapshot is.
 */
const BYTES = SNAPSHOT.length;

/** A vault with this datastore and one whose folder is missing. */
function startPrunes(datastore: PrunableDatastore) {
  const logger = OTelLoggerFactory.getLogger("test");
  const worker = new PackageWorker();
  // The worker is shut down when the test ends, whether it passes or fails, so no thread outlives
  // its test.
  onTestFinished(() => worker.shutdown());
  const rows = [
    { _id: 1, guid: "notes", name: "Notes", datasourceName: "test", status: "active" },
    { _id: 2, guid: "lost", name: "Lost", datasourceName: "test", status: "active" },
  ];
  const guard = new OperationGuard();
  const state = new MaintenanceState();
  // An object rather than a plain boolean, because the services read it anew at each call and a
  // test flips it between two prunes.
  const conditions = { isImporting: false };
  const publish = vi.fn();
  // One object serves both classes. It has just the parts that these tests need, which is why it
  // is cast where the classes are built.
  const services = {
    logger,
    publish,
    state,
    worker,
    contextService: {
      getActiveUserContext: async () => ({ vaults: [{ id: VAULT, path: datastore.folder }] }),
    },
    dbInfra: {
      connectionManager: { getDatabasePath: () => datastore.vaultDbPath },
      quotaEnforcer: { checkQuota() {} },
    },
    datastores: {
      listDatastores: async () => rows,
      getDatastoreByGuid: async (_vaultId: string, guid: string) =>
        rows.find((row) => row.guid === guid) ?? null,
    },
    deletions: {
      isDeleting: false,
      acquireDeleteGuard: guard.acquire.bind(guard),
      releaseDeleteGuard: guard.release.bind(guard),
    },
    importDeferral: { isDatastoreMutationInFlight: () => conditions.isImporting },
    rewindThreads: { reconcile: vi.fn(async () => []) },
    storage: { isSound: () => true },
  };
  return {
    conditions,
    guard,
    publish,
    services,
    state,
    snapshotPrunes: new SnapshotPrunes(services as unknown as SnapshotPrunesServices),
    tailPrunes: new TailPrunes(services as unknown as TailPrunesServices),
  };
}

it("prunes the datastores of a vault one by one, and only once at a time", async () => {
  // Of three events, two snapshots may go and one is refused, hence 2 * BYTES. The second
  // datastore has to show up in the preview too, although its folder is missing: the empty object
  // matches whatever it holds, but the array must have two entries.
  const { conditions, publish, snapshotPrunes } = startPrunes(await createVerifiedDatastore(3));
  expect(await snapshotPrunes.buildVaultPrunePreview(VAULT)).toMatchObject({
    datastores: [{ name: "Notes", candidateCount: 2, refusalCount: 1, totalReclaimBytes: 2 * BYTES }, {}],
  });
  const nothing = { success: true, prunedCount: 0 };
  // An import makes the datastore busy. It is then counted as skipped, yet still has its own entry
  // with zeros, and the pass as a whole succeeds.
  conditions.isImporting = true;
  expect(await snapshotPrunes.handlePruneAction({ vaultId: VAULT, datastoreGuids: ["notes"] })).toMatchObject(
    { ...nothing, skippedCount: 1, perDatastore: [{ guid: "notes", prunedCount: 0, reclaimedBytes: 0 }] },
  );
  conditions.isImporting = false;
  // A guid that matches no datastore is no error: the pass has nothing to visit and ends well with
  // zeros.
  expect(await snapshotPrunes.handlePruneAction({ vaultId: VAULT, datastoreGuids: ["other"] })).toMatchObject(
    nothing,
  );

  // The two passes above have already published events, which would otherwise be counted among
  // those of the next one.
  publish.mockClear();
  // Not awaited on purpose. The call runs up to its first await and has raised prunePassInFlight
  // by then, so the second call finds a prune at work and reports both datastores as skipped.
  const first = snapshotPrunes.handlePruneAction({ vaultId: VAULT });
  expect(await snapshotPrunes.handlePruneAction({ vaultId: VAULT })).toMatchObject({
    ...nothing,
    skippedCount: 2,
    perDatastore: [],
  });
  expect(await first).toMatchObject({
    success: true,
    prunedCount: 2,
    reclaimedBytes: 2 * BYTES,
    errorCount: 0,
    skippedCount: 0,
  });
  // The list must match in full, so it also proves that the second call announced nothing. Two
  // datastores are processed because the one without a folder ends with no prunes rather than with
  // an error.
  expect(publish.mock.calls).toMatchObject([
    [
      DatastoreEventType.PRUNE_STARTED,
      { vaultId: VAULT },
      { correlationId: expect.stringMatching(/^datastore-prune:/) },
    ],
    [DatastoreEventType.PRUNE_COMPLETED, { datastoresProcessed: 2, prunedCount: 2 }, {}],
  ]);
});

it("leaves it to the next start to tell how a prune ended that the application's end cuts off", async () => {
  const { publish, snapshotPrunes, state } = startPrunes(await createVerifiedDatastore(3));
  // The stop comes at the moment when the start is announced, before any datastore is visited. The
  // pass then visits them without pruning and hands its completion to the announcer, but the event
  // must not reach publish any more.
  publish.mockImplementation(() => {
    state.reconcilerStopped = true;
  });
  expect(await snapshotPrunes.handlePruneAction({ vaultId: VAULT })).toMatchObject({ prunedCount: 0 });
  expect(publish.mock.calls).toMatchObject([[DatastoreEventType.PRUNE_STARTED, {}, {}]]);
});

it("makes a rewind permanent while nobody else writes to the vault", async () => {
  const datastore = await createVerifiedDatastore(3);
  // Event 4 rewinds from tip 3 to event 1, so events 2 and 3 are undone. They are the two whose
  // data archives are counted as pruned at the end.
  datastore.addEvent(4, { target_sequence: 1, source_tip_sequence: 3 });
  await datastore.verify([1, 2]);
  const { guard, publish, services, state, tailPrunes } = startPrunes(datastore);
  const rewind = { datastoreGuid: "notes", rewindTipSequence: 4 };
  expect(await tailPrunes.previewTailPrune({ vaultId: VAULT, ...rewind })).toMatchObject({ prunable: true });

  // A refusal is an answer, not a failure, so success stays true while the refusal tells the
  // reason.
  state.verificationPassesInFlight = 1;
  expect(await tailPrunes.executeTailPrune(VAULT, rewind)).toMatchObject({ success: true, refusal: "busy" });
  state.verificationPassesInFlight = 0;
  // Holding the delete guard for the same datastore has the same effect as a running verification:
  // the prune answers "busy" instead of waiting.
  const hold = guard.acquire(VAULT, 1, "notes");
  expect(await tailPrunes.executeTailPrune(VAULT, rewind)).toMatchObject({ refusal: "busy" });
  // The answer of acquire has keys only in some of its forms, so the check is needed to narrow the
  // type.
  guard.release("keys" in hold ? hold.keys : []);
  // Attempts that were refused as busy must not have announced anything.
  expect(publish).not.toHaveBeenCalled();

  // Rejects just once. Later calls fall back to the empty list, so the prunes below can get past
  // this step.
  services.rewindThreads.reconcile.mockRejectedValueOnce(new Error("Damaged"));
  expect(await tailPrunes.executeTailPrune(VAULT, rewind)).toMatchObject({ refusal: "rewind-not-durable" });
  expect(await tailPrunes.executeTailPrune(VAULT, { ...rewind, datastoreGuid: "gone" })).toMatchObject({
    refusal: "datastore-not-found",
  });

  const gate = getVaultCommitGate();
  // Takes the vault's gate as an import would and starts a prune behind it. Waiting until the gate
  // counts one waiter ensures that the prune is really queued before the test goes on; otherwise
  // it might be stopped at an earlier check.
  const pruneBehindImport = async (signal?: AbortSignal) => {
    await gate.acquire(VAULT, "auto");
    const running = tailPrunes.executeTailPrune(VAULT, { ...rewind, ...(signal && { signal }) });
    await vi.waitFor(() => expect(gate.waitingCount(VAULT)).toBe(1));
    // The promise is wrapped in an object because an async function waits for a promise it
    // returns. Returned bare, it would wait for a prune that itself waits for the gate held here,
    // and the test would hang.
    return { running };
  };
  const user = new AbortController();
  const { running: unwanted } = await pruneBehindImport(user.signal);
  // The gate is still held when the user gives up, so the prune has to leave the queue by itself.
  // The release afterwards only ends the test's own hold.
  user.abort();
  expect(await unwanted).toMatchObject({ refusal: "stopped" });
  gate.release(VAULT);

  const { running: late } = await pruneBehindImport();
  // Here nothing interrupts the waiting. The prune gets the gate after the application has begun
  // to stop, and must notice that before it removes anything.
  state.reconcilerStopped = true;
  gate.release(VAULT);
  expect(await late).toMatchObject({ refusal: "stopped" });
  state.reconcilerStopped = false;

  const { running: prune } = await pruneBehindImport();
  const archive = join(datastore.datastoreDir, "events/2/data");
  // The archive still exists while the prune waits, which shows that nothing is removed before the
  // gate is obtained.
  expect(existsSync(archive)).toBe(true);
  gate.release(VAULT);
  expect(await prune).toMatchObject({
    success: true,
    refusal: null,
    dataArchivePrunedCount: 2,
    errorCount: 0,
  });
  expect(existsSync(archive)).toBe(false);
  expect(publish.mock.lastCall?.[0]).toBe(DatastoreEventType.TAIL_PRUNE_COMPLETED);
  // Everything the prune held must be free again: the gate, the flag for a pass at work and the
  // guard of the datastore, which can be acquired anew.
  expect([gate.isHeld(VAULT), state.prunePassInFlight, guard.acquire(VAULT, 1).acquired]).toEqual([
    false,
    false,
    true,
  ]);
});
