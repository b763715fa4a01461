/*
 * Runs single passes of `StorageReconciler` over an in-memory vault in which only "mail" is a live
 * datastore, and checks both the report and what was really removed. `reconcile` builds the
 * dependencies, lets a test override some of them and starts the pass at once. The tests therefore
 * await `report` before they look at the spies or at the `vectors` map, which the pass changes
 * while it runs.
 */
import { expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { StorageReconciler, type StorageReconcilerDeps } from "./storage-reconciler.ts";

OTelLoggerFactory.setLogLevel("error");

const DAY_MS = 24 * 60 * 60_000;
/**
 * A fixed clock makes the age limit testable to the millisecond.
 */
const NOW = 10 * DAY_MS;

/**
 * The default age of exactly one day is just enough for an orphan, because the selection compares
 * with `>=`.
 */
const folder = (name: string, ageMs = DAY_MS) =>
  ({ name, type: "directory", modifiedAt: NOW - ageMs }) as const;
/**
 * Strings and null go through unserialised, so that "{" reaches the parser as broken JSON.
 */
const operation = (correlation: string, data: object | string | null, status = "running") => ({
  correlation,
  status,
  data: typeof data === "string" || data === null ? data : JSON.stringify(data),
});

/** A vault with the datastore "mail". Everything else is left over. */
function reconcile(conditions: Partial<StorageReconcilerDeps> = {}) {
  // Vector counts by GUID. The fake deletion takes entries out, so the remaining keys show what
  // has survived.
  const vectors = new Map(Object.entries({ mail: 5, old: 3, foreign: 4 }));
  const spies = {
    deleteDatastoreDir: vi.fn(async (_name: string) => true),
    closeStaleDeleteOp: vi.fn(),
    reapStrayAugmentationJobs: vi.fn(async () => 2),
  };
  const deps: StorageReconcilerDeps = {
    ...spies,
    logger: OTelLoggerFactory.getLogger("test"),
    now: () => NOW,
    isBusy: () => false,
    scanCappedDeletes: async () => [{ _id: 1, guid: "stuck", name: "Stuck" }],
    surfaceCappedDeletes: vi.fn(),
    readLiveGuids: async () => new Set(["mail"]),
    // Only "old" gets as far as deletion: "mail" is live, "only-copy" is held back by
    // `withoutOnlyCopies`, and "young" misses the age limit by one millisecond.
    listDatastoreDirs: async () => [
      folder("mail"),
      folder("old"),
      folder("only-copy"),
      folder("young", DAY_MS - 1),
    ],
    withoutOnlyCopies: async (names) => names.filter((name) => name !== "only-copy"),
    // Only "a" is stale. The datastore of "b" is live, "c" is no longer running, and each "d"
    // lacks usable data: none at all, broken JSON, no ID, an ID that is a string, or no GUID.
    listDeleteOperations: () => [
      operation("a", { datastoreId: 7, datastoreGuid: "old", datastoreName: "Old" }),
      operation("b", { datastoreId: 1, datastoreGuid: "mail" }),
      operation("c", { datastoreId: 7, datastoreGuid: "old" }, "completed"),
      ...[
        null,
        "{",
        { datastoreGuid: "old" },
        { datastoreId: "7", datastoreGuid: "old" },
        { datastoreId: 7 },
      ].map((data) => operation("d", data)),
    ],
    listVectorDatastoreIds: async () => [...vectors.keys()],
    onlyFormerDatastores: async (guids) => guids.filter((guid) => guid !== "foreign"),
    deleteVectorsForDatastore: async (guid) => {
      const count = vectors.get(guid) ?? 0;
      vectors.delete(guid);
      return count;
    },
    ...conditions,
  };
  return { ...spies, report: new StorageReconciler(deps).run(), vectors };
}

it("removes what belongs to no datastore any more", async () => {
  const { closeStaleDeleteOp, deleteDatastoreDir, report, vectors } = reconcile();
  expect(await report).toEqual({
    cappedSurfaced: 1,
    orphanDirsDeleted: 1,
    staleOpsClosed: 1,
    augmentationJobsReaped: 2,
    orphanVectorDatastoresReclaimed: 1,
    orphanVectorsDeleted: 3,
    jobErrors: [],
    skippedOrphanReclamation: false,
    skippedDestructiveJobsBusy: false,
    skippedShutdown: false,
  });
  expect(deleteDatastoreDir.mock.calls).toEqual([["old"]]);
  expect(closeStaleDeleteOp.mock.calls).toMatchObject([[{ correlation: "a", datastoreId: 7 }]]);
  expect([...vectors.keys()]).toEqual(["mail", "foreign"]);
});

/**
 * Throws at once instead of returning a rejected promise, so the reconciler has to cope with both
 * kinds of failure.
 */
const fail = () => {
  throw new Error("Out of order");
};

// The last column is the number of closed operations. The first two cases end before any
// reclaiming, hence 0; a busy vault still gets operation "a" closed, hence 1.
it.each([
  ["the datastores can't be told", { readLiveGuids: fail }, { skippedOrphanReclamation: true }, 0],
  ["the application ends", { isStopped: () => true }, { skippedShutdown: true }, 0],
  ["the vault is in use", { isBusy: () => true }, { skippedDestructiveJobsBusy: true }, 1],
  ["nobody knows whether it is", { isBusy: fail }, { skippedDestructiveJobsBusy: true }, 1],
])("removes nothing when %s", async (_, conditions, outcome, staleOpsClosed) => {
  const { deleteDatastoreDir, reapStrayAugmentationJobs, report, vectors } = reconcile(conditions);
  expect(await report).toMatchObject({ ...outcome, cappedSurfaced: 1, staleOpsClosed, orphanDirsDeleted: 0 });
  expect(deleteDatastoreDir).not.toHaveBeenCalled();
  expect(reapStrayAugmentationJobs).not.toHaveBeenCalled();
  expect(vectors.size).toBe(3);
});

it("goes on after each failure", async () => {
  const { report } = reconcile({
    scanCappedDeletes: fail,
    deleteDatastoreDir: fail,
    closeStaleDeleteOp: fail,
    reapStrayAugmentationJobs: fail,
  });
  const { jobErrors, orphanVectorsDeleted } = await report;
  // One entry for each failed item, in the order of the steps. "orphan-dirs" and "stale-ops" are
  // absent because the failure of an item is caught inside their loops.
  expect(jobErrors.map(({ job }) => job)).toEqual([
    "surface-capped",
    "delete-dir:old",
    "close-op:a",
    "aug-strays",
  ]);
  expect(orphanVectorsDeleted).toBe(3);
});
