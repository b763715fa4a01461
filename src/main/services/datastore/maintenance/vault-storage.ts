import { existsSync, statfsSync, statSync } from "node:fs";
import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { whileWriting } from "../../../database/long-writes.ts";
import { REBUILD_ROOM_FACTOR } from "../../../database/rebuild-room.ts";
import { isKnownToBeDamaged } from "../../../database/vault/known-damage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import type { VaultWorker } from "../../../database/worker/vault-worker.ts";
import type { DatastoreServices } from "../datastore-services.ts";

export interface OptimizeStorageResult {
  readonly vacuumed: boolean;
  readonly reason?: "unavailable" | "insufficient-disk";
  readonly dbSizeBytesBefore: number;
  readonly dbSizeBytesAfter: number;
  readonly reclaimedBytes: number;
  readonly requiredBytes: number;
  readonly availableBytes: number;
}

export interface DiskHeadroomProbe {
  /** In bytes; 0 for a file that can't be read. */
  fileSize(path: string): number;
  /** What the volume of this path can still take. */
  freeBytes(path: string): number;
}

const UNAVAILABLE: OptimizeStorageResult = {
  vacuumed: false,
  reason: "unavailable",
  dbSizeBytesBefore: 0,
  dbSizeBytesAfter: 0,
  reclaimedBytes: 0,
  requiredBytes: 0,
  availableBytes: 0,
};

/** Gives back the space that deleted datastores leave in a vault's database, and keeps its searches fast. */
export class VaultStorage {
  readonly #services: Pick<DatastoreServices, "dbInfra" | "logger">;
  readonly #worker: VaultWorker;

  constructor(services: Pick<DatastoreServices, "dbInfra" | "logger">, worker: VaultWorker) {
    this.#services = services;
    this.#worker = worker;
  }

  /** A damaged database is left as it is, for whoever tries to save what is in it. */
  isSound(vaultId: string): boolean {
    const dbPath = this.#worker.getVaultDatabasePath(vaultId);
    return dbPath !== undefined && existsSync(dbPath) && !isKnownToBeDamaged(dbPath);
  }

  /** Never fails: the vault works without it, only slower. */
  async runDatabaseOptimization(vaultId: string): Promise<void> {
    const { logger } = this.#services;
    try {
      const workerPool = this.#worker.resolveWorkerPool();
      if (!workerPool) {
        logger.warn("[DatastoreService] No worker pool for post-bulk optimization");
        return;
      }
      const dbPath = this.#worker.getVaultDatabasePath(vaultId);
      if (!dbPath) {
        logger.warn("[DatastoreService] Missing dbPath for optimization");
        return;
      }
      const executionContext = await this.#worker.getExecutionContext();
      await this.triggerDatabaseOptimization(workerPool, dbPath, executionContext);
    } catch (error) {
      logger.warn("[DatastoreService] Post-bulk optimization failed", { error });
    }
  }

  async triggerDatabaseOptimization(
    workerPool: WorkerPoolSubsystem,
    dbPath: string,
    executionContext: WorkerExecutionContext,
  ): Promise<void> {
    const { logger } = this.#services;
    const task = { operation: "optimizeDatabase", params: { dbPath } };
    const payload = WorkerPayloadFactory.createWithContext("utility", task, executionContext);
    logger.debug("[DatastoreService] Triggering background database optimization", {
      taskId: payload.taskId,
      dbPath,
    });
    const { success, result, error } = await workerPool.runTask(payload);
    if (success) logger.info("[DatastoreService] Database optimization completed", { result });
    else logger.warn("[DatastoreService] Database optimization failed", { error });
  }

  /** Gives back at most this many pages. Answers whether there were any. */
  async incrementalVacuumVault(vaultId: string, pageBound: number): Promise<boolean> {
    const workerPool = this.#worker.resolveWorkerPool();
    if (!workerPool || !this.#worker.getVaultDatabasePath(vaultId)) return false;
    const compaction = { incrementalPages: pageBound };
    const result = await this.#worker.run(workerPool, vaultId, "compactDatabase", compaction);
    return result !== undefined && "incrementalReclaimed" in result && result.incrementalReclaimed;
  }

  /** Rebuilds the whole database, which takes long and needs much room: only the user starts it. */
  async optimizeVaultStorage(vaultId: string): Promise<OptimizeStorageResult> {
    const { dbInfra, logger } = this.#services;
    const workerPool = this.#worker.resolveWorkerPool();
    const dbPath = workerPool && dbInfra && this.#worker.getVaultDatabasePath(vaultId);
    if (!dbPath) return UNAVAILABLE;
    // Closing moves what was written lately into the file, whose size then tells how much room is needed.
    await dbInfra.connectionManager.closeConnection(vaultDatabaseNames(vaultId).blocks);

    const { fileSize, freeBytes } = this.diskHeadroomProbe();
    const dbSizeBytesBefore = fileSize(dbPath);
    const room = {
      requiredBytes: REBUILD_ROOM_FACTOR * dbSizeBytesBefore,
      availableBytes: freeBytes(dbPath),
    };
    if (room.availableBytes < room.requiredBytes) {
      logger.warn("[DatastoreService] Optimize storage aborted; insufficient disk", { vaultId, ...room });
      return {
        vacuumed: false,
        reason: "insufficient-disk",
        dbSizeBytesBefore,
        dbSizeBytesAfter: dbSizeBytesBefore,
        reclaimedBytes: 0,
        ...room,
      };
    }
    await whileWriting(dbPath, { work: "tidying" }, () =>
      this.#worker.run(workerPool, vaultId, "compactDatabase", { fullVacuum: true }),
    );
    const dbSizeBytesAfter = fileSize(dbPath);
    const reclaimedBytes = dbSizeBytesBefore - dbSizeBytesAfter;
    const sizes = { dbSizeBytesBefore, dbSizeBytesAfter, reclaimedBytes };
    logger.info("[DatastoreService] Optimize storage complete", { vaultId, ...sizes });
    return { vacuumed: true, ...sizes, ...room };
  }

  diskHeadroomProbe(): DiskHeadroomProbe {
    return { fileSize: statFileSizeOrZero, freeBytes };
  }
}

export function statFileSizeOrZero(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}

// A file system that can't tell must not prevent the work.
function freeBytes(path: string): number {
  try {
    const { bavail, bsize } = statfsSync(path);
    return bavail * bsize;
  } catch {
    return Number.MAX_SAFE_INTEGER;
  }
}
