import {
  emptyImportStatistics,
  type ImportStatistics,
} from "../../../../../shared/imports/import-statistics.ts";
import { isSqliteBusyErrorInChain } from "../../../core/retry/sqlite-busy-error.ts";
import { walCheckpoint } from "../../../database/worker/vault-maintenance.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { RunPlan } from "../blocks/block-write-run.ts";
import { type BlockWriteResult, BlockWriter } from "../blocks/block-writer.ts";
import { regionScopeWhere } from "../blocks/region-scope-where.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { measureCommit } from "../packages/measure-event.ts";
import { markPackageOwed } from "../packages/owed-package.ts";
import { preflightEvent } from "../packages/preflight-event.ts";
import { type RoomNeed, requireRoom } from "../packages/require-room.ts";
import {
  hasRenamedBlocks,
  loadBlocksForLevelPaginated,
  loadDeletesForLevelPaginated,
  loadExistingContainerMappings,
  loadRenamedBlocks,
  loadReparsedBlocksPaginated,
} from "./changed-block-pages.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import type { DiffMetadata } from "./diff-strategy.ts";
import { refreshAnnotations } from "./refresh-annotations.ts";

export interface PersistenceMetadata {
  readonly written: number;
  readonly statistics: ImportStatistics;
}

interface WritePlan extends RunPlan {
  readonly isAtomic: boolean;
  /** Absent where there is a package already, or none to be written. */
  readonly needOfPackage: RoomNeed | undefined;
}

const WRITE_BATCH_SIZE = 100;

/** Brings the changes of an import from its temporary database into the vault. */
export class PersistenceStage implements ContextPipelineStage {
  readonly name = "persistence";
  readonly requiresTables = ["new_state", "diff_result", "hierarchy"];
  readonly requiresMetadata = ["parsing"];
  readonly providesMetadata = "persistence";

  readonly #dbClient: WorkerDbClient;

  constructor(dbClient: WorkerDbClient) {
    this.#dbClient = dbClient;
  }

  async execute(context: PipelineContext): Promise<void> {
    const { datastoreId } = context.refs;
    if (datastoreId === undefined) {
      throw new ImportError(ImportErrorCode.INVALID_INPUT, "datastoreId not available in context refs");
    }
    await this.#persist(context, datastoreId);
    await refreshAnnotations(context, this.#dbClient, datastoreId);
  }

  async #persist(context: PipelineContext, datastoreId: number): Promise<void> {
    const { logger, refs, tempDb } = context;
    const { isReparseMode, claimCommit } = refs;
    if (isReparseMode) {
      await this.#preflight(context, { isAtomic: false });
      // Its changes are committed page by page.
      claimCommit?.();
      this.#markPackageOwed(context, datastoreId);
      this.executeReparseMode(context, datastoreId);
      return;
    }
    logger.info("Starting database persistence");
    context.emitProgress(0, "Preparing level-based streaming write");
    const diff = context.getStageMetadata<DiffMetadata>("diff")?.stats;
    if (diff && diff.added + diff.modified + diff.deleted === 0) {
      await this.executeNoChangeShortCircuit(context, datastoreId);
      return;
    }

    const { added, modified, deleted } = await tempDb.getDiffStats();
    const totalBlockCount = added + modified + deleted;
    // Without any new block there is no level at all, and the old ones must still go.
    const maxLevel = Math.max(tempDb.getMaxLevelSync(), deleted > 0 ? 1 : 0);
    context.emitProgress(5, `Streaming ${totalBlockCount} blocks across ${maxLevel} levels`);
    // A first import that was interrupted may have left blocks that its source no longer has.
    const isAtomic = refs.eventType !== "import" || deleted > 0 || hasRenamedBlocks(context);
    const needOfPackage = await this.#preflight(context, { isAtomic });
    const plan = { maxLevel, totalBlockCount, isAtomic, needOfPackage };
    const result = await this.#writeBlocks(context, datastoreId, plan);
    this.#reportCascades(context, result);

    const { written, statistics, actualDeletedRows } = result;
    logger.info("Database persistence complete", { written, actualDeletedRows });
    context.emitProgress(100, `Wrote ${written} blocks`);
    this.#provide(context, { written, statistics });
  }

  /** Nothing is written. The count lets a later stage notice blocks that come or go meanwhile. */
  async executeNoChangeShortCircuit(context: PipelineContext, datastoreId: number): Promise<void> {
    const { logger, refs } = context;
    logger.info(
      "[PersistenceStage] No-change short-circuit: zero adds/modifies/deletes, skipping writer construction",
      { datastoreId },
    );
    context.emitProgress(5, "No changes detected — skipping write (COUNT probe)");
    const statistics = emptyImportStatistics();
    try {
      const { clause, params } = regionScopeWhere(refs.regionScope);
      const { rows } = await this.#dbClient.execute(
        `SELECT COUNT(*) AS count FROM block AS b WHERE b.datastore = ?${clause}`,
        [datastoreId, ...params],
      );
      const count = rows[0]?.count;
      if (typeof count === "number") statistics.activity.actualBlockCountAfter = count;
    } catch (error) {
      logger.warn(
        "[PersistenceStage] COUNT probe failed on no-change path (non-fatal); actualBlockCountAfter will be absent",
        { datastoreId, error: messageOf(error) },
      );
    }
    context.emitProgress(100, "No-change path complete");
    this.#provide(context, { written: 0, statistics });
  }

  /** Only the annotations of existing blocks change. */
  executeReparseMode(context: PipelineContext, datastoreId: number): void {
    context.logger.info("Reparse mode: updating annotations only");
    context.emitProgress(0, "Preparing paginated annotation updates");
    let written = 0;
    let statistics: ImportStatistics | undefined;
    const writer = new BlockWriter({
      dbClient: this.#dbClient,
      datastoreId,
      batchSize: WRITE_BATCH_SIZE,
      onProgress: (done) => {
        const total = written + done;
        context.emitProgress(10 + Math.min(85, total), `Updated ${total} blocks`);
      },
    });
    for (const page of loadReparsedBlocksPaginated(context)) {
      const result = writer.updateAnnotationsOnly(page);
      written += result.updated;
      if (statistics) addReparseStatistics(statistics, result.statistics);
      else statistics = result.statistics;
    }
    context.logger.info("Reparse mode: annotation update complete", { updated: written });
    context.emitProgress(100, `Updated annotations for ${written} blocks`);
    this.#provide(context, { written, statistics: statistics ?? emptyImportStatistics() });
  }

  /** The packages of a rewind and of a datastore that is rebuilt are there before the blocks are written. */
  async #preflight(
    context: PipelineContext,
    writing: { readonly isAtomic: boolean },
  ): Promise<RoomNeed | undefined> {
    const { eventId, eventType } = context.refs;
    if (eventId === undefined || eventType === undefined) return undefined;
    return preflightEvent(context, this.#dbClient, writing);
  }

  // A datastore that is rebuilt from its packages has no event of its own, and its package exists.
  #markPackageOwed(context: PipelineContext, datastoreId: number): void {
    if (context.refs.eventType !== undefined) markPackageOwed(this.#dbClient.db, datastoreId, context);
  }

  async #writeBlocks(
    context: PipelineContext,
    datastoreId: number,
    { isAtomic, needOfPackage, ...plan }: WritePlan,
  ): Promise<BlockWriteResult> {
    const { refs, executionContext } = context;
    const { regionScope, claimCommit } = refs;
    if (!isAtomic) this.#markPackageOwed(context, datastoreId);
    const writer = new BlockWriter({
      dbClient: this.#dbClient,
      datastoreId,
      batchSize: WRITE_BATCH_SIZE,
      existingMappings: loadExistingContainerMappings(context),
      transactionMode: isAtomic ? "atomic" : "per-batch",
      ...(regionScope && { regionScope }),
      beforeCommit: () => {
        // Only now is it known how much the blocks take, and how much they have left for their package.
        if (needOfPackage)
          requireRoom([needOfPackage, measureCommit(this.#dbClient, executionContext.dbPath)]);
        this.#markPackageOwed(context, datastoreId);
        claimCommit?.();
      },
      onProgress: (done, total) => {
        context.emitProgress(5 + Math.round((done / total) * 90), `Written ${done}/${total} blocks`);
      },
    });
    try {
      return writer.writeBlocksByLevel({
        ...plan,
        getRenamings: () => loadRenamedBlocks(context),
        getBlocksForLevel: (level) => loadBlocksForLevelPaginated(context, level),
        getDeletesForLevel: (level) => loadDeletesForLevelPaginated(context, level),
      });
    } catch (error) {
      if (!isSqliteBusyErrorInChain(error)) {
        await this.#shrinkLog(context);
        throw error;
      }
      context.logger.warn(
        "[PersistenceStage] Transient write-lock (SQLITE_BUSY) at persistence after the retry budget — classifying as recoverable so the import is left as a retryable orphan",
        { datastoreId, error: messageOf(error) },
      );
      throw new ImportError(
        ImportErrorCode.DATABASE_WRITE_FAILED,
        "Database persistence failed due to a transient write-lock (SQLITE_BUSY) after the retry budget; the import is left as a recoverable orphan for retry.",
        { recoverable: true, transientLock: true },
        error,
      );
    }
  }

  /** What was taken back has left a log as large as it was, perhaps on a drive that is full now. */
  async #shrinkLog({ logger }: PipelineContext): Promise<void> {
    try {
      await walCheckpoint(this.#dbClient, { mode: "TRUNCATE" }, logger);
    } catch (error) {
      logger.warn("The vault's write-ahead log keeps its size", { error: messageOf(error) });
    }
  }

  #reportCascades({ logger }: PipelineContext, { statistics, actualDeletedRows }: BlockWriteResult): void {
    const streamedDeletes = statistics.activity.blocksDeleted;
    const cascadeVictims = actualDeletedRows - streamedDeletes;
    if (cascadeVictims <= 0) return;
    logger.warn(
      "Phase-2 deletes cascaded beyond streamed rows — diff under-enumerated deletions (anomaly signal); honest counts recorded in statistics.activity and event metadata",
      { streamedDeletes, actualDeletedRows, cascadeVictims },
    );
  }

  #provide(context: PipelineContext, metadata: PersistenceMetadata): void {
    context.provide(this.providesMetadata, metadata);
  }
}

function addReparseStatistics(total: ImportStatistics, page: ImportStatistics): void {
  for (const name of ["blockCount", "rootBlockCount", "wordCount", "charCount"] as const) {
    total.datastore[name] += page.datastore[name];
  }
  total.activity.blocksModified += page.activity.blocksModified;
  total.activity.rootBlocksModified += page.activity.rootBlocksModified;
  total.timing.totalDuration += page.timing.totalDuration;
  total.timing.stages.databaseWrite += page.timing.stages.databaseWrite;
  total.timing.workers.dbWriteWorker += page.timing.workers.dbWriteWorker;
}
