import { expect, it, vi } from "vitest";
import utilityWorker, { type UtilityTask } from "../../../../workers/utility-worker.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolPayload } from "../../../core/workers/worker-payload.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { VaultWorker } from "../../../database/worker/vault-worker.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { VaultStorage } from "./vault-storage.ts";

const VAULT = "vault-1a";
const GIGABYTE = 1024 ** 3;

/** Runs its tasks in this thread. */
const utilityPool = {
  async runTask(payload: WorkerPoolPayload<UtilityTask>) {
    try {
      // `runTask` reports a failure in its result instead of rejecting, since `VaultStorage` reads
      // `success` and `error` from there.
      return { success: true, result: (await utilityWorker(payload)).data };
    } catch (error) {
      return { success: false, error: { code: "TASK_FAILED", message: messageOf(error) } };
    }
  },
};

/** A vault database most of which was deleted. */
function startVaultStorage(workerPool: object | undefined = utilityPool) {
  // Keeps log output out of the test run.
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const dbInfra = tempInfrastructure({}, VAULT);
  dbInfra.connectionManager.getRawConnection(`${VAULT}.db`).exec(`
    CREATE TABLE block (content TEXT);
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 500)
    INSERT INTO block SELECT hex(randomblob(2000)) FROM number;
    DELETE FROM block`);
  const services = { logger: OTelLoggerFactory.getLogger("test"), dbInfra };
  const worker = new VaultWorker(services);
  // Whatever asks this worker for a pool gets the given one, so no real threads are started.
  vi.spyOn(worker, "resolveWorkerPool").mockReturnValue(workerPool as WorkerPoolSubsystem | undefined);
  return new VaultStorage(services, worker);
}

it("gives free pages back step by step, until there are none", async () => {
  const storage = startVaultStorage();
  // The bound is far above the number of pages that about 2 MB can fill, so the first call takes
  // them all and the second finds none.
  expect(await storage.incrementalVacuumVault(VAULT, 1_000_000)).toBe(true);
  expect(await storage.incrementalVacuumVault(VAULT, 1_000_000)).toBe(false);
});

it("rebuilds the database on request and tells what that has brought", async () => {
  const result = await startVaultStorage().optimizeVaultStorage(VAULT);
  expect(result).toMatchObject({ vacuumed: true, requiredBytes: 2 * result.dbSizeBytesBefore });
  // 500 rows of 2000 random bytes, each written as 4000 hex digits, make about 2,000,000 bytes.
  // Deleting the rows leaves the file at that size until it is rebuilt.
  expect(result.dbSizeBytesBefore).toBeGreaterThan(1_000_000);
  expect(result.dbSizeBytesAfter).toBeLessThan(100_000);
  expect(result.reclaimedBytes).toBe(result.dbSizeBytesBefore - result.dbSizeBytesAfter);
});

it("leaves a database alone that has no room for its copy", async () => {
  const runTask = vi.fn();
  const storage = startVaultStorage({ runTask });
  // 1.5 GB would hold the file once, but the rebuild asks for twice its size, 2 GB.
  vi.spyOn(storage, "diskHeadroomProbe").mockReturnValue({
    fileSize: () => GIGABYTE,
    freeBytes: () => 1.5 * GIGABYTE,
  });
  expect(await storage.optimizeVaultStorage(VAULT)).toEqual({
    vacuumed: false,
    reason: "insufficient-disk",
    dbSizeBytesBefore: GIGABYTE,
    dbSizeBytesAfter: GIGABYTE,
    reclaimedBytes: 0,
    requiredBytes: 2 * GIGABYTE,
    availableBytes: 1.5 * GIGABYTE,
  });
  // The refusal comes before any task is handed to the pool.
  expect(runTask).not.toHaveBeenCalled();
});

it("does not take a volume for full that can't tell its free space", () => {
  const { fileSize, freeBytes } = startVaultStorage().diskHeadroomProbe();
  // An unreadable file counts as empty, but unknown free space as the largest safe integer, so
  // that the comparison of room doesn't stop the rebuild.
  expect([fileSize("/nowhere"), freeBytes("/nowhere")]).toEqual([0, Number.MAX_SAFE_INTEGER]);
});

it("reports a failed rebuild, but a failed optimisation only to the log", async () => {
  const storage = startVaultStorage({
    runTask: async () => ({ success: false, error: { message: "disk I/O error" } }),
  });
  // The same failed task is met in two ways: the rebuild, which a user waits for, rejects with the
  // task's message, while the optimisation logs a warning and resolves.
  await expect(storage.optimizeVaultStorage(VAULT)).rejects.toThrow("disk I/O error");
  await expect(storage.runDatabaseOptimization(VAULT)).resolves.toBeUndefined();
});
