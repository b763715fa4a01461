import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import type { BlockWriterConfig } from "./block-writer-config.ts";

type BlockBatches = Iterable<readonly WriteBlockRow[]>;

/** The changed blocks of an import, level by level. Each call must start again from the level's first batch. */
export interface LevelSources {
  readonly maxLevel: number;
  readonly totalBlockCount: number;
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

/** Writes the blocks that an import changed into the vault, parents before children. */
export class BlockWriter {
  readonly #config: BlockWriterConfig;

  constructor(config: BlockWriterConfig) {
    this.#config = config;
  }

  writeBlocksByLevel(sources: LevelSources): BlockWriteResult {
    throw new Error(`Not yet: ${sources.maxLevel} ${this.#config.datastoreId}`);
  }

  writeBlocks(rows: readonly WriteBlockRow[]): BlockWriteResult {
    throw new Error(`Not yet: ${rows.length}`);
  }

  /** Replaces the annotations of existing blocks and leaves everything else as it is. */
  updateAnnotationsOnly(rows: readonly WriteBlockRow[]): AnnotationUpdateResult {
    throw new Error(`Not yet: ${rows.length}`);
  }
}
