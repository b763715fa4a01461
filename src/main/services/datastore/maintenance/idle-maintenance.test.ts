/*
 * Tests the maintenance passes against fake storage and vectors, but with the real state, tally
 * store and commit gate. The fakes read their answers from one shared object of conditions, which
 * a test changes to bring about a deletion, an import, a damaged database or a missing vault.
 * Before each test the conditions are reset and the state, the tallies and the maintenance made
 * anew, so that nothing is carried over through them.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { CompactionTallyStore } from "../vectors/compaction-tally-store.ts";
import { IdleMaintenance, type IdleMaintenanceParts } from "./idle-maintenance.ts";
import { MaintenanceState } from "./maintenance-state.ts";

OTelLoggerFactory.setLogLevel("error");

const VAULT = "vault-1a";
const logger = OTelLoggerFactory.getLogger("test");
const conditions = {
  isDeleting: false,
  isDeferred: false,
  isSound: true,
  activeVaultId: VAULT as string | null,
};

let state: MaintenanceState;
let maintenance: IdleMaintenance;
let tallies: CompactionTallyStore;
const storage = {
  // A plain function rather than a mock, and the first entry: the test of passes that do nothing
  // skips it by position when it looks for calls.
  isSound: () => conditions.isSound,
  runDatabaseOptimization: vi.fn(async () => {}),
  incrementalVacuumVault: vi.fn(async () => true),
  optimizeVaultStorage: vi.fn(async () => ({ vacuumed: true })),
};
const optimizeVectorCollection = vi.fn();
const verifyChains = vi.fn();

beforeEach(() => {
  // Changes the object in place, because the fakes hold on to this very object.
  Object.assign(conditions, { isDeleting: false, isDeferred: false, isSound: true, activeVaultId: VAULT });
  const container = DIContainer.getInstance();
  const vaults = { resolveActiveVaultId: async () => conditions.activeVaultId };
  container.bind(ServiceTokens.VaultSubsystem, vaults as never, { type: "singleton" });
  // The container is shared by whoever asks for its instance, so the binding must go when the test
  // ends.
  onTestFinished(() => container.reset());
  // Nothing reaches the disk, so the counts which the tests read back come from the memory of the
  // store made for that test.
  const files = {
    resolvePath: (vaultId: string) => vaultId,
    readFile: async () => "",
    writeFileAtomic: async () => {},
  };
  tallies = new CompactionTallyStore(files, logger);
  state = new MaintenanceState();
  // The parts lack access and publish, hence the cast. A storage reconcile can be tested here only
  // as far as the checks before its pass.
  maintenance = new IdleMaintenance({
    logger,
    state,
    storage,
    verifyChains,
    vectors: { optimizeVectorCollection },
    deletions: {
      // A getter, so that a change of the conditions shows even after the maintenance was built.
      get isDeleting() {
        return conditions.isDeleting;
      },
    },
    importDeferral: {
      shouldDeferMaintenanceForImport: () => conditions.isDeferred,
      isDatastoreMutationInFlight: () => false,
    },
    tallies: {
      getVectorCompactionTally: (vaultId: string) => tallies.get(vaultId),
      subtractVectorCompactionTally: (...change: Parameters<CompactionTallyStore["subtract"]>) =>
        tallies.subtract(...change),
    },
  } as unknown as IdleMaintenanceParts);
  vi.clearAllMocks();
});

describe("vectors", () => {
  const STATS = { fragmentsRemoved: 3, fragmentsAdded: 1, oldVersionsRemoved: 2, bytesRemoved: 1000 };

  it("are compacted once enough were deleted; what goes meanwhile stays owed", async () => {
    // One short of the threshold: 4999 deleted vectors are left alone, and with one more, 5000,
    // the compaction runs.
    await tallies.record(VAULT, 4999);
    expect(await maintenance.compactVectors({})).toMatchObject({
      success: true,
      ran: false,
      belowThreshold: true,
    });
    await tallies.record(VAULT, 1);
    optimizeVectorCollection.mockImplementationOnce(async () => {
      // Deleted while the compaction is at work. Only the 5000 counted before it are subtracted,
      // so 5007 - 5000 = 7 remain.
      await tallies.record(VAULT, 7);
      return STATS;
    });
    expect(await maintenance.compactVectors({})).toMatchObject({
      compacted: true,
      bytesRemoved: 1000,
      errorCount: 0,
    });
    expect(await tallies.get(VAULT)).toMatchObject({ deletedVectors: 7 });
    expect(optimizeVectorCollection).toHaveBeenCalledExactlyOnceWith(VAULT, {
      cleanupOlderThanMs: expect.any(Number),
    });
  });

  // Neither a failure nor a collection that can't be compacted may reduce the tally, or the
  // deleted vectors would be forgotten.
  it.each([
    ["it fails", () => Promise.reject(new Error("Disk full")), { errorCount: 1 }],
    ["there is nothing to compact", async () => null, { unsupported: true, errorCount: 0 }],
  ])("stay owed when %s", async (_, compact, outcome) => {
    await tallies.record(VAULT, 5000);
    optimizeVectorCollection.mockImplementationOnce(compact);
    expect(await maintenance.compactVectors({})).toMatchObject({ success: true, ran: false, ...outcome });
    expect(await tallies.get(VAULT)).toMatchObject({ deletedVectors: 5000 });
  });

  it("are compacted a day after the first was deleted, however few they are", async () => {
    // Only the date is faked; timers go on as usual, so that waiting for asynchronous work isn't
    // held up.
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    optimizeVectorCollection.mockResolvedValueOnce(STATS);
    await tallies.record(VAULT, 1);
    const passAfter = async (hours: number) => {
      vi.setSystemTime(Date.now() + hours * 3_600_000);
      return (await maintenance.compactVectors({})).ran;
    };
    // The hours add up. After 23 the single vector is too recent, after 23 + 2 = 25 it is due, and
    // another 25 hours later nothing is owed any more.
    expect([await passAfter(23), await passAfter(2), await passAfter(25)]).toEqual([false, true, false]);
  });
});

it("makes the database smaller in one way at a time", async () => {
  let finish = () => {};
  storage.optimizeVaultStorage.mockReturnValueOnce(
    new Promise((resolve) => {
      // The promise runs this function at once, so finish is the real one before the rebuild
      // starts.
      finish = () => resolve({ vacuumed: true });
    }),
  );
  const rebuild = maintenance.optimizeStorage({});
  // The flag isn't set right after the call, because the active vault is looked up first.
  await vi.waitFor(() => expect(state.sqliteCompactionInFlight).toBe(true));
  expect(await maintenance.reclaimSqliteSpace({})).toMatchObject({ success: true, skippedBusy: true });
  expect(await maintenance.optimizeStorage({})).toMatchObject({ vacuumed: false, reason: "busy" });
  finish();
  expect(await rebuild).toEqual({ success: true, vacuumed: true });
  expect(await maintenance.reclaimSqliteSpace({})).toMatchObject({ ran: true, reclaimed: true });
  storage.optimizeVaultStorage.mockRejectedValueOnce(new Error("Locked"));
  expect(await maintenance.optimizeStorage({})).toMatchObject({ success: true, reason: "error" });
  // Even a failed rebuild must clear the flag, or later passes would find the database busy for
  // good.
  expect(state.sqliteCompactionInFlight).toBe(false);
});

it("rebuilds the database once others have written to the vault, unless nobody wants that any more", async () => {
  storage.optimizeVaultStorage.mockClear();
  const gate = getVaultCommitGate();
  // Stands for another writer that holds the vault, so both rebuilds below have to queue.
  await gate.acquire(VAULT, "auto");
  const wish = new AbortController();
  const unwanted = maintenance.optimizeStorage({}, wish.signal);
  // The abort must come while the rebuild is in the queue, which is the case to be tested.
  await vi.waitFor(() => expect(gate.waitingCount(VAULT)).toBe(1));
  wish.abort();
  expect(await unwanted).toMatchObject({ success: true, vacuumed: false });

  const wanted = maintenance.optimizeStorage({});
  await vi.waitFor(() => expect(gate.waitingCount(VAULT)).toBe(1));
  expect(storage.optimizeVaultStorage).not.toHaveBeenCalled();
  gate.release(VAULT);
  expect(await wanted).toMatchObject({ vacuumed: true });
  // The rebuild has to give the gate back, or the next writer would wait forever.
  expect(gate.isHeld(VAULT)).toBe(false);
});

it("ends between two steps when the application ends, which waits for that", async () => {
  storage.runDatabaseOptimization.mockImplementationOnce(async () => {
    // Stops the application during the first of two steps; the second, the vacuum, must then not
    // begin.
    state.reconcilerStopped = true;
  });
  const pass = maintenance.reclaimSqliteSpace({});
  expect(await pass).toMatchObject({ success: true, ran: false, skippedShutdown: true });
  expect(storage.incrementalVacuumVault).not.toHaveBeenCalled();
});

it("counts the verification as running, and tells it when to keep away", async () => {
  verifyChains.mockImplementationOnce(async (_vaultId, { isBusy, isStopped }) => {
    expect(state.verificationPassesInFlight).toBe(1);
    expect(isBusy()).toBe(false);
    // Set in the middle of the pass: isBusy has to look at the state anew with each call, not
    // remember its first answer.
    state.prunePassInFlight = true;
    expect([isBusy(), isStopped()]).toEqual([true, false]);
    throw new Error("Out of order");
  });
  // Unlike a failed rebuild or compaction, a failed verification reaches the caller, but the count
  // still has to go back to 0.
  await expect(maintenance.verifyDatastoreChains({})).rejects.toThrow("Out of order");
  expect(state.verificationPassesInFlight).toBe(0);
});

it.each([
  ["without an active vault", () => (conditions.activeVaultId = null)],
  ["in a vault whose database is damaged", () => (conditions.isSound = false)],
  ["at the end of the application", () => (state.reconcilerStopped = true)],
])("does nothing %s", async (_, happen) => {
  // More than enough to make a compaction due, so that only the condition under test can hold it
  // back.
  await tallies.record(VAULT, 10_000);
  // Called inside the test, as the state it changes is made just before.
  happen();
  for (const pass of [
    maintenance.reconcileStorage,
    maintenance.compactVectors,
    maintenance.reclaimSqliteSpace,
    maintenance.optimizeStorage,
    maintenance.verifyDatastoreChains,
  ]) {
    expect(await pass({})).toMatchObject({ success: true });
  }
  for (const work of [optimizeVectorCollection, verifyChains, ...Object.values(storage).slice(1)]) {
    expect(work).not.toHaveBeenCalled();
  }
});

it.each([{ isDeleting: true }, { isDeferred: true }])(
  "leaves the vault to others when %o",
  async (condition) => {
    // Again past the threshold, so that the skip comes from the others at work and not from too
    // small a tally.
    await tallies.record(VAULT, 10_000);
    Object.assign(conditions, condition);
    expect(await maintenance.compactVectors({})).toMatchObject({ skippedBusy: true });
    expect(await maintenance.reclaimSqliteSpace({})).toMatchObject({ skippedBusy: true });
  },
);
