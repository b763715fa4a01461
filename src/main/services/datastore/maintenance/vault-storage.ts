import { statfsSync, statSync } from "node:fs";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";

/** What the work on a vault's database file needs. Each is read when it is needed. */
export interface VaultStorageServices {
  readonly logger: NamedLogger;
  readonly dbInfra?: DatabaseInfrastructure | undefined;
  resolveWorkerPool(): WorkerPoolSubsystem | undefined;
  getVaultDatabasePath(vaultId: string): string | null | undefined;
  getExecutionContext(): WorkerExecutionContext | Promise<WorkerExecutionContext>;
  /** Runs an operation of the utility worker and fails as it does. */
  dispatchUtility(
    workerPool: WorkerPoolSubsystem,
    dbPath: string,
    executionContext: WorkerExecutionContext,
    operation: string,
    params: Readonly<Record<string, unknown>>,
  ): Promise<unknown>;
}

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
  readonly #services: VaultStorageServices;

  constructor(services: VaultStorageServices) {
    this.#services = services;
  }

  /** Never fails: the vault works without it, only slower. */
  async runDatabaseOptimization(vaultId: string): Promise<void> {
    const { logger } = this.#services;
    const workerPool = this.#services.resolveWorkerPool();
    if (!workerPool) {
      logger.warn("[DatastoreService] No worker pool for post-bulk optimization");
      return;
    }
    try {
      const dbPath = this.#services.getVaultDatabasePath(vaultId);
      if (!dbPath) {
        logger.warn("[DatastoreService] Missing dbPath for optimization");
        return;
      }
      const executionContext = await this.#services.getExecutionContext();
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
    const workerPool = this.#services.resolveWorkerPool();
    const dbPath = workerPool && this.#services.getVaultDatabasePath(vaultId);
    if (!dbPath) return false;
    const result = await this.#compact(workerPool, dbPath, { incrementalPages: pageBound });
    return (result as { incrementalReclaimed?: unknown } | undefined)?.incrementalReclaimed === true;
  }

  /** Rebuilds the whole database, which takes long and needs much room: only the user starts it. */
  async optimizeVaultStorage(vaultId: string): Promise<OptimizeStorageResult> {
    const { dbInfra, logger } = this.#services;
    const workerPool = this.#services.resolveWorkerPool();
    const dbPath = workerPool && dbInfra && this.#services.getVaultDatabasePath(vaultId);
    if (!dbPath) return UNAVAILABLE;
    // Closing moves what was written lately into the file, whose size then tells how much room is needed.
    await dbInfra.connectionManager.closeConnection(vaultDatabaseNames(vaultId).blocks);

    const { fileSize, freeBytes } = this.diskHeadroomProbe();
    const dbSizeBytesBefore = fileSize(dbPath);
    const room = { requiredBytes: 2 * dbSizeBytesBefore, availableBytes: freeBytes(dbPath) };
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
    await this.#compact(workerPool, dbPath, { fullVacuum: true });
    const dbSizeBytesAfter = fileSize(dbPath);
    const reclaimedBytes = dbSizeBytesBefore - dbSizeBytesAfter;
    const sizes = { dbSizeBytesBefore, dbSizeBytesAfter, reclaimedBytes };
    logger.info("[DatastoreService] Optimize storage complete", { vaultId, ...sizes });
    return { vacuumed: true, ...sizes, ...room };
  }

  diskHeadroomProbe(): DiskHeadroomProbe {
    return { fileSize: statFileSizeOrZero, freeBytes };
  }

  async #compact(
    workerPool: WorkerPoolSubsystem,
    dbPath: string,
    compaction: { readonly incrementalPages: number } | { readonly fullVacuum: true },
  ): Promise<unknown> {
    const executionContext = await this.#services.getExecutionContext();
    const params = { dbPath, ...compaction };
    return this.#services.dispatchUtility(workerPool, dbPath, executionContext, "compactDatabase", params);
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
