/*
 * Runs rewinds against real parts of the program. The first test calls the coordinator directly on
 * a notes vault with two imports: it aborts one rewind while that waits for the commit gate, lets
 * the next finish, and compares notes and vectors afterwards. The second goes through the
 * subsystem and checks the answers given while a datastore is being deleted, is held by the
 * deletion guard, or has no package to rewind to. The steps within each test build on one another,
 * so their order matters.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import {
  contentsOf,
  type Note,
  NotesVault,
} from "../../../features/import-v2/pipeline/testing/notes-import.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { PackageWorker } from "../packages/package-worker.ts";
import { startDatastores, VAULT } from "../testing/start-datastores.ts";
import { VectorWorkers } from "../vectors/testing/vector-workers.ts";
import { RewindCoordinator } from "./rewind-coordinator.ts";
import { RewindThreads } from "./rewind-threads.ts";
import { locateNotes } from "./testing/rewind-notes.ts";

OTelLoggerFactory.setLogLevel("error");
const logger = OTelLoggerFactory.getLogger("test");

const PAGES: readonly Note[] = [
  { id: "a", content: "Alpha" },
  { id: "b", content: "Beta", children: [{ id: "b1", content: "Below" }] },
];

it("works in a thread while nobody else writes to the vault, and clears the vectors of what has gone", async () => {
  const notes = new NotesVault(tempFolder());
  await notes.open();
  onTestFinished(() => notes.client.close());
  // The first import holds only page a and the second adds b with its child b1, so going back to
  // sequence 1 has to remove two blocks and keep one.
  notes.writeSource(PAGES.slice(0, 1));
  const datastoreGuid = (await notes.import()).datastoreGuid!;
  notes.writeSource(PAGES);
  await notes.import({ datastoreId: datastoreGuid });

  const workers = new VectorWorkers(["a", "b", "b1"].map((blockId) => ({ blockId })));
  const gate = getVaultCommitGate();
  // Notes at each worker task whether the gate is held at that moment, which the end state alone
  // could not show.
  const isHeld = vi.fn();
  const workerPool = {
    runTask(task: Parameters<VectorWorkers["runTask"]>[0]) {
      isHeld(gate.isHeld("vault-1"));
      return workers.runTask(task);
    },
  };
  const container = DIContainer.getInstance();
  container.rebind(ServiceTokens.WorkerPoolSubsystem, workerPool as never, { type: "singleton" });
  const threads = new PackageWorker();
  // The threads are shut down before the container is reset, so no work still running in them
  // outlives the services bound here.
  onTestFinished(async () => {
    await threads.shutdown();
    container.reset();
  });
  const services = {
    logger,
    vectorInfra: {
      provider: { name: "lancedb" },
      collectionManager: { resolve: () => "v-1-blocks" },
      assertAvailable() {},
    } as unknown as VectorInfrastructure,
    dbInfra: { connectionManager: { getDatabasePath: () => `${notes.folder}/vault-1-vector.db` } },
  } as unknown as DatastoreServices;
  const coordinator = new RewindCoordinator({ threads: new RewindThreads(services, threads), logger });
  const { vaultId: id, vaultPath: path, vaultDbPath: databasePath } = locateNotes(notes, datastoreGuid);
  const vault = { id, path, databasePath } as UserVault;

  // With the gate taken by the test itself, the rewind has to queue. A waiting count of 1 shows
  // that it got that far, so the abort hits it while it waits and not before.
  await gate.acquire(id, "auto");
  const stop = new AbortController();
  const stopped = coordinator.rewind(vault, { datastoreGuid, targetSequence: 1 }, stop.signal);
  await vi.waitFor(() => expect(gate.waitingCount(id)).toBe(1), 20_000);
  stop.abort();
  await expect(stopped).rejects.toThrow("aborted");
  gate.release(id);
  // Both imports are still there: a rewind aborted before its turn has changed nothing.
  expect(notes.contents()).toEqual(contentsOf(PAGES));

  await coordinator.rewind(vault, { datastoreGuid, targetSequence: 1 });
  expect(notes.contents()).toEqual(contentsOf(PAGES.slice(0, 1)));
  expect(workers.vectors).toEqual([{ blockId: "a" }]);
  // One worker task ran in total, while the gate was held, and the gate is free again afterwards.
  expect([isHeld.mock.calls, gate.isHeld("vault-1")]).toEqual([[[true]], false]);
  // The tip is 3 because the imports are events 1 and 2 and the finished rewind added the third.
  // The aborted one used up no number.
  await expect(coordinator.rewind(vault, { datastoreGuid, targetSequence: 9 })).rejects.toThrow(
    "exceeds tip 3",
  );
});

it("leaves a datastore alone on which something else works", async () => {
  const { add, subsystem } = await startDatastores();
  add("Letters", { status: "deleting" });
  const bills = add("Bills");
  const rewind = (datastoreGuid: string) =>
    subsystem.handleDatastoreRewind({ vaultId: VAULT, datastoreGuid, targetSequence: 1 });
  const refusal = { status: "error", errorCode: "OPERATION_IN_PROGRESS" };
  expect(await rewind("letters")).toMatchObject({
    ...refusal,
    error:
      'Cannot rewind "Letters" because it is being deleted. Wait for the deletion to finish, then try again.',
  });
  // Takes the guard as a deletion would, so the refusal comes from the guard and not from the
  // status of the datastore.
  const hold = subsystem.parts.deletions.acquireDeleteGuard(VAULT, bills, "bills");
  expect(await rewind("bills")).toMatchObject(refusal);
  if (hold.acquired) subsystem.parts.deletions.releaseDeleteGuard(hold.keys);
  // Not awaited yet, since a rewind is listed only until it settles.
  const running = rewind("bills");
  expect(await Promise.all(subsystem.listUnfinishedRewinds())).toEqual(["Bills"]);
  // The guard was released, so this attempt gets as far as the rewind itself and fails there for
  // want of a package. The failure arrives as an answer, not as a rejection.
  expect(await running).toMatchObject({
    errorCode: "rewind-failed",
    error: "No reconstructable tip for datastore 'bills': no event with an on-disk package.",
  });
  expect(subsystem.listUnfinishedRewinds()).toEqual([]);
});
