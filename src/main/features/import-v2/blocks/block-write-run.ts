import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { accumulateStats } from "./block-statistics.ts";
import type { BlockWriterConfig } from "./block-writer-config.ts";
import { deleteBlock } from "./delete-block.ts";
import { insertBlocks } from "./insert-blocks.ts";
import { isOrphan } from "./is-orphan.ts";
import { type Renaming, renameBlocks } from "./rename-blocks.ts";
import { updateBlock } from "./update-block.ts";
import type { WriteContext } from "./write-context.ts";

export const BLOCKS_PER_REPORT = 10;
const BLOCKS_PER_INSERT = 50;

export interface RunPlan {
  readonly maxLevel: number;
  readonly totalBlockCount: number;
}

/** What one write has done so far. */
export class BlockWriteRun {
  readonly statistics = emptyImportStatistics();
  written = 0;
  deletedRows = 0;
  readonly #context: WriteContext;
  readonly #plan: RunPlan;
  readonly #onProgress: BlockWriterConfig["onProgress"];

  constructor(context: WriteContext, plan: RunPlan, onProgress: BlockWriterConfig["onProgress"]) {
    this.#context = context;
    this.#plan = plan;
    this.#onProgress = onProgress;
  }

  rename(renamings: Iterable<readonly Renaming[]>): void {
    renameBlocks(this.#context, renamings);
  }

  /** Adds or changes these blocks. Doing so again after the transaction was undone gives the same result. */
  write(rows: readonly WriteBlockRow[]): void {
    let added: WriteBlockRow[] = [];
    for (const row of rows) {
      const isModified = row.diff_type === "modified";
      // An orphan may hang on the block before it.
      if (isModified || isOrphan(row) || added.length === BLOCKS_PER_INSERT) {
        this.#insert(added);
        added = [];
      }
      if (isModified) this.#update(row);
      else added.push(row);
    }
    this.#insert(added);
  }

  delete(rows: readonly WriteBlockRow[]): void {
    for (const row of rows) this.deletedRows += deleteBlock(this.#context, row);
  }

  count(rows: readonly WriteBlockRow[]): void {
    for (const row of rows) {
      accumulateStats(this.statistics, row);
      this.written += 1;
      if (this.written % BLOCKS_PER_REPORT === 0) {
        this.#onProgress?.(this.written, this.#plan.totalBlockCount);
      }
    }
  }

  #insert(rows: readonly WriteBlockRow[]): void {
    if (rows.length === 0) return;
    const { places, touched } = this.#context;
    for (const [index, place] of insertBlocks(this.#context, rows).entries()) {
      const row = rows[index]!;
      touched.add(place.rowId);
      // Nothing else hangs on the deepest level, which is often by far the largest.
      if (row.level < this.#plan.maxLevel || isOrphan(row)) places.set(row.source_uid, place);
    }
  }

  #update(row: WriteBlockRow): void {
    const { places, touched } = this.#context;
    const rowId = row.block_primary_key;
    if (rowId !== undefined) {
      if (!places.get(row.source_uid))
        places.set(row.source_uid, { rowId, rootId: row.block_root_id ?? null });
      touched.add(rowId);
    }
    updateBlock(this.#context, row);
  }
}
