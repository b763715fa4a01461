import type Database from "better-sqlite3";
import { iterateRowsWithinBudget } from "../../../libs/iterate-rows-within-budget.ts";
import type { BlockSideStats } from "./block-side-stats.ts";
import type { BlockTreeRow } from "./block-tree.ts";

type TextColumn = "content" | "metadata" | "annotations_blocks" | "annotations_marks";
/** As it is stored. */
export type BlockRow = Omit<BlockTreeRow, TextColumn> & Readonly<Record<TextColumn, string | null>>;

/** A tree of so many blocks still fits into the memory of a thread, with the source beside it. */
export const BLOCK_ROW_BUDGET = { maxRows: 250_000, maxTotalChars: 256 * 1024 * 1024 };

/** Reads the blocks of one datastore after another. */
export class FidelityVaultQueries {
  readonly #vault: Database.Database;

  constructor(vault: Database.Database) {
    this.#vault = vault;
  }

  resolveDatastoreId(guid: string): number | undefined {
    return this.#vault
      .prepare<[string], number>("SELECT _id FROM datastore WHERE guid = ? LIMIT 1")
      .pluck()
      .get(guid);
  }

  /** Fails rather than giving more than can be held. */
  queryBlocksByDatastoreId(datastoreId: number): Iterable<BlockRow> {
    const statement = this.#vault.prepare<unknown[], BlockRow>(`
      SELECT _id, source_uid, content, sequence, container, is_boundary, structure_type, metadata, ctime, mtime,
        annotations_blocks, annotations_marks
      FROM block WHERE datastore = ? ORDER BY sequence ASC, _id ASC`);
    return iterateRowsWithinBudget(statement, [datastoreId], BLOCK_ROW_BUDGET);
  }

  queryBlockStatsByDatastoreId(datastoreId: number): BlockSideStats {
    const { totalBlocks, rootBlocks, nonEmptyBlocks } = this.#vault
      .prepare<[number], { totalBlocks: number; rootBlocks: number; nonEmptyBlocks: number }>(`
        SELECT count(*) AS totalBlocks,
          count(*) FILTER (WHERE container IS NULL OR container = 0) AS rootBlocks,
          count(*) FILTER (WHERE length(trim(content)) > 0) AS nonEmptyBlocks
        FROM block WHERE datastore = ?`)
      .get(datastoreId)!;
    return {
      totalBlocks,
      rootBlocks,
      nonEmptyBlockRate: totalBlocks === 0 ? 0 : nonEmptyBlocks / totalBlocks,
    };
  }
}
