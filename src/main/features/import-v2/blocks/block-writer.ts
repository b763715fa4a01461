import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { withSqliteRetrySync } from "../../../core/retry/sqlite-busy-retry.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { takePage } from "../../../libs/pages.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { annotationColumns, deleteBlockAnnotations, insertBlockAnnotations } from "./block-annotations.ts";
import { type BlockPlace, BlockPlaces } from "./block-places.ts";
import {
  accumulateStats,
  applyDeletionAccounting,
  type BlockCounts,
  calculateReparseStatistics,
  setWriteDuration,
} from "./block-statistics.ts";
import { BLOCKS_PER_REPORT, BlockWriteRun, type RunPlan } from "./block-write-run.ts";
import type { BlockWriterConfig } from "./block-writer-config.ts";
import { countBlocks } from "./count-blocks.ts";
import { preloadExistingMappings } from "./preload-existing-mappings.ts";
import type { Renaming } from "./rename-blocks.ts";
import { searchedColumns } from "./searched-columns.ts";
import { TypeIdResolver } from "./type-id-resolver.ts";

const UPDATE_ANNOTATIONS = `
  UPDATE block SET annotations_text = ?, annotations_blocks = ?, annotations_marks = ?, property_text = ?,
    searched_text = ? WHERE _id = ?`;

type BlockBatches = Iterable<readonly WriteBlockRow[]>;
type KnownPlaces = ReadonlyMap<string, BlockPlace>;

/** The changed blocks of an import, level by level. Each call must start again from the level's first batch. */
export interface LevelSources extends RunPlan {
  /** Blocks that have another name now. The others know them by it. */
  getRenamings?(): Iterable<readonly Renaming[]>;
  getBlocksForLevel(level: number): BlockBatches;
  getDeletesForLevel(level: number): BlockBatches;
}

export interface BlockWriteResult {
  readonly written: number;
  readonly statistics: ImportStatistics;
  /** Rows that left the vault, those below a deleted block included. */
  readonly actualDeletedRows: number;
}

export interface AnnotationUpdateResult {
  readonly updated: number;
  readonly statistics: ImportStatistics;
}

interface CountedRun {
  readonly run: BlockWriteRun;
  readonly counts: BlockCounts;
}

/**
 * Writes the blocks that an import changed into the vault, parents before children, and deletes last: by then nothing
 * that stays hangs on a block that goes.
 */
export class BlockWriter {
  readonly #config: BlockWriterConfig;
  readonly #typeIds = new TypeIdResolver();

  constructor(config: BlockWriterConfig) {
    this.#config = config;
  }

  writeBlocksByLevel(sources: LevelSources): BlockWriteResult {
    const startedAt = performance.now();
    const { transactionMode, tempDb } = this.#config;
    if (transactionMode === "per-batch") {
      if (tempDb) {
        throw new Error(
          "Per-batch block writes require no effect journal (config.tempDb must be undefined); use atomic mode when a tempDb is wired.",
        );
      }
      return this.#conclude(this.#writePerBatch(sources, this.#prepare()), startedAt);
    }
    const known = this.#prepare();
    const counted = withSqliteRetrySync(
      () => this.#writeAtomic(sources, known),
      {},
      { op: "blockWriter.writeBlocksByLevel.atomic" },
    );
    return this.#conclude(counted, startedAt);
  }

  /** Writes the blocks of a list that changed; the statistics cover all of it. */
  writeBlocks(rows: readonly WriteBlockRow[]): BlockWriteResult {
    const startedAt = performance.now();
    const counted = this.#writeAtomic(toLevelSources(rows), this.#prepare());
    for (const row of rows) {
      if (row.diff_type === "unchanged") accumulateStats(counted.run.statistics, row);
    }
    return this.#conclude(counted, startedAt);
  }

  /** Replaces the annotations of existing blocks and leaves everything else as it is. */
  updateAnnotationsOnly(rows: readonly WriteBlockRow[]): AnnotationUpdateResult {
    const startedAt = performance.now();
    this.#typeIds.clearCache();
    let updated = 0;
    this.#transact((vault) => {
      for (const row of rows) {
        const rowId = row.block_primary_key;
        if (row.diff_type !== "modified" || rowId === undefined) continue;
        const [annotations_text, blocks, marks] = annotationColumns(row);
        const { property_text, searched_text } = searchedColumns(vault, rowId, { annotations_text });
        vault.run(UPDATE_ANNOTATIONS, annotations_text, blocks, marks, property_text, searched_text, rowId);
        deleteBlockAnnotations(vault, rowId);
        insertBlockAnnotations(vault, this.#typeIds, rowId, row.offset_content);
        updated += 1;
        if (updated % BLOCKS_PER_REPORT === 0) this.#config.onProgress?.(updated, rows.length);
      }
    });
    return { updated, statistics: calculateReparseStatistics(rows, elapsedSince(startedAt)) };
  }

  #prepare(): KnownPlaces {
    this.#typeIds.clearCache();
    return preloadExistingMappings(this.#config);
  }

  #writeAtomic(sources: LevelSources, known: KnownPlaces): CountedRun {
    return this.#transact((vault) => {
      const run = this.#startRun(vault, sources, known);
      const before = countBlocks(vault, this.#config.datastoreId);
      run.rename(sources.getRenamings?.() ?? []);
      for (let level = 1; level <= sources.maxLevel; level += 1) {
        for (const batch of this.#iterateLevelBatches(sources.getBlocksForLevel(level))) {
          run.write(batch);
          run.count(batch);
        }
      }
      for (let level = sources.maxLevel; level >= 1; level -= 1) {
        for (const batch of this.#iterateLevelBatches(sources.getDeletesForLevel(level))) {
          run.delete(batch);
          run.count(batch);
        }
      }
      const counts = this.#countAfter(vault, before);
      this.#config.beforeCommit?.();
      return { run, counts };
    });
  }

  #writePerBatch(sources: LevelSources, known: KnownPlaces): CountedRun {
    const { dbClient, datastoreId } = this.#config;
    const run = this.#startRun(dbClient.db, sources, known);
    const before = countBlocks(dbClient.db, datastoreId);
    for (let level = 1; level <= sources.maxLevel; level += 1) {
      for (const batch of this.#iterateLevelBatches(sources.getBlocksForLevel(level))) {
        withSqliteRetrySync(
          () => this.#transact(() => run.write(batch)),
          {},
          { op: "blockWriter.writeBlocksByLevel.perBatch", level },
        );
        run.count(batch);
      }
    }
    refuseDeletes(sources);
    return { run, counts: this.#countAfter(dbClient.db, before) };
  }

  #countAfter(vault: QueryConnection, before: number): BlockCounts {
    const { datastoreId, regionScope } = this.#config;
    const after = countBlocks(vault, datastoreId);
    return { before, after, region: regionScope && countBlocks(vault, datastoreId, regionScope) };
  }

  #startRun(vault: QueryConnection, plan: RunPlan, known: KnownPlaces): BlockWriteRun {
    const { datastoreId, tempDb, onProgress } = this.#config;
    const context = {
      vault,
      datastoreId,
      typeIds: this.#typeIds,
      journal: tempDb,
      places: new BlockPlaces(known),
      touched: new Set<number>(),
    };
    return new BlockWriteRun(context, plan, onProgress);
  }

  /** All or nothing, in the vault as in the journal. */
  #transact<Result>(work: (vault: QueryConnection) => Result): Result {
    const { dbClient, tempDb } = this.#config;
    try {
      return dbClient.transactionSync(({ db }) =>
        tempDb ? tempDb.transactionSync(() => work(db)) : work(db),
      );
    } catch (error) {
      this.#typeIds.clearCache(); // Names that the transaction had added are gone again.
      throw error;
    }
  }

  /** Small pages are joined, since one transaction costs much more than one block, but not those with large texts. */
  *#iterateLevelBatches(source: BlockBatches): BlockBatches {
    let batch: readonly WriteBlockRow[] = [];
    for (const page of source) {
      const joined = [...batch, ...page];
      const isOnePage = batch.length === 0 || takePage(joined).length === joined.length;
      if (!isOnePage) yield batch;
      batch = isOnePage ? joined : page;
      if (batch.length < this.#config.batchSize) continue;
      yield batch;
      batch = [];
    }
    if (batch.length > 0) yield batch;
  }

  #conclude({ run, counts }: CountedRun, startedAt: number): BlockWriteResult {
    const { written, statistics, deletedRows } = run;
    setWriteDuration(statistics, elapsedSince(startedAt));
    applyDeletionAccounting(statistics, this.#config.datastoreId, counts, deletedRows);
    return { written, statistics, actualDeletedRows: deletedRows };
  }
}

function refuseDeletes(sources: LevelSources): void {
  for (let level = sources.maxLevel; level >= 1; level -= 1) {
    for (const { length } of sources.getDeletesForLevel(level)) {
      if (length === 0) continue;
      throw new Error(
        `Per-batch block writes do not support deletes (found ${length} at level ${level}); fresh imports are insert-only — route updates through atomic mode.`,
      );
    }
  }
}

function toLevelSources(rows: readonly WriteBlockRow[]): LevelSources {
  const levels = Map.groupBy(rows, ({ level }) => level);
  const atLevel = (level: number) => levels.get(level) ?? [];
  return {
    maxLevel: Math.max(0, ...levels.keys()),
    totalBlockCount: rows.length,
    getBlocksForLevel: (level) => [
      atLevel(level).filter(({ diff_type }) => diff_type === "added" || diff_type === "modified"),
    ],
    getDeletesForLevel: (level) => [atLevel(level).filter(({ diff_type }) => diff_type === "deleted")],
  };
}

function elapsedSince(startedAt: number): number {
  return Math.round(performance.now() - startedAt);
}
