/*
 * Stores the blocks of each source file as JSON rows in the vault, keyed by datastore, path and
 * the block's uid. A file is written as a whole with `replaceForFile` and read back in block
 * order, at once or page by page; `replace` changes a single block in its place. The hashes are
 * copied out of the block's metadata into columns of their own at each write.
 */
import type Database from "better-sqlite3";
import { parseRecord } from "../../../../../../../shared/values.ts";
import { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";

/**
 * The uid is unique within a file only, so two files may hold the same one.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS local_ai_block_skeleton (
    _id INTEGER PRIMARY KEY AUTOINCREMENT,
    datastore_guid TEXT NOT NULL,
    normalized_relative_path TEXT NOT NULL,
    source_uid TEXT NOT NULL,
    block_index INTEGER NOT NULL,
    content_hash TEXT,
    structure_hash TEXT,
    temp_db_block TEXT NOT NULL,
    UNIQUE (datastore_guid, normalized_relative_path, source_uid)
  );
  CREATE INDEX IF NOT EXISTS idx_local_ai_skeleton_file
    ON local_ai_block_skeleton (datastore_guid, normalized_relative_path);`;

const OF_FILE = "datastore_guid = ? AND normalized_relative_path = ?";
/**
 * Entries of this index end with the row id, so the rows of a file come out ordered by `_id`
 * without sorting. The index behind the UNIQUE constraint would give them by uid. SQLite refuses
 * the query if the named index can't be used.
 */
const FROM_FILE = `FROM local_ai_block_skeleton INDEXED BY idx_local_ai_skeleton_file WHERE ${OF_FILE}`;

/** Keeps the blocks of each file, so that an unchanged one need not be read again. */
export class LocalAiBlockSkeletonStore {
  readonly #vault: QueryConnection;

  constructor(vault: Database.Database) {
    this.#vault = new QueryConnection(vault);
    vault.exec(SCHEMA);
  }

  /** All of the file's blocks or, when it fails, those that were there before: what is missing would be deleted. */
  replaceForFile(datastoreGuid: string, path: string, blocks: readonly TempDbBlock[]): void {
    // The old rows are deleted first, as a uid that stays would otherwise break the UNIQUE
    // constraint. A failing insert rolls that deletion back.
    this.#vault.transaction(() => {
      this.removeForFile(datastoreGuid, path);
      for (const [index, block] of blocks.entries()) {
        const { content, structure } = hashesOf(block);
        this.#vault.run(
          `INSERT INTO local_ai_block_skeleton (
             datastore_guid, normalized_relative_path, source_uid, block_index, content_hash, structure_hash, temp_db_block
           ) VALUES (?, ?, ?, ?, ?, ?, ?)`,
          datastoreGuid,
          path,
          block.source_uid,
          index,
          content,
          structure,
          JSON.stringify(block),
        );
      }
    });
  }

  find(datastoreGuid: string, path: string, uid: string): TempDbBlock | undefined {
    const row = this.#vault.get<{ temp_db_block: string }>(
      `SELECT temp_db_block FROM local_ai_block_skeleton WHERE ${OF_FILE} AND source_uid = ?`,
      datastoreGuid,
      path,
      uid,
    );
    return row && JSON.parse(row.temp_db_block);
  }

  /** One block that the file has already. */
  replace(datastoreGuid: string, path: string, block: TempDbBlock): void {
    // `_id` and `block_index` stay, so the block keeps its place in the order. A uid that the file
    // doesn't have changes nothing.
    const { content, structure } = hashesOf(block);
    this.#vault.run(
      `UPDATE local_ai_block_skeleton SET content_hash = ?, structure_hash = ?, temp_db_block = ?
       WHERE ${OF_FILE} AND source_uid = ?`,
      content,
      structure,
      JSON.stringify(block),
      datastoreGuid,
      path,
      block.source_uid,
    );
  }

  /**
   * Holds all the blocks in memory at once.
   */
  readForFile(datastoreGuid: string, path: string): TempDbBlock[] {
    return [...this.pagesForFile(datastoreGuid, path)].flat();
  }

  /** As `readForFile`, for files that may have any number of blocks. */
  *pagesForFile(datastoreGuid: string, path: string): Generator<TempDbBlock[]> {
    // Ids start at 1, so 0 lies before the first row. If a page ends at `_id` 40, the next asks
    // for ids above 40, and an empty page ends the loop. Rows written by `replaceForFile` in the
    // meantime get higher ids, so a reader halfway through would meet them too.
    for (let lastId = 0; ; ) {
      // The rows of a file were written together, in the order of its blocks.
      const page = this.#vault.page<{ _id: number; temp_db_block: string }>(
        `SELECT _id, temp_db_block ${FROM_FILE} AND _id > ? ORDER BY _id`,
        datastoreGuid,
        path,
        lastId,
      );
      const last = page.at(-1);
      if (!last) return;
      yield page.map(({ temp_db_block }) => JSON.parse(temp_db_block));
      lastId = last._id;
    }
  }

  countForFile(datastoreGuid: string, path: string): number {
    // COUNT gives a row even when nothing matches, so the result is never undefined and an unknown
    // file counts 0.
    return this.#vault.get<{ count: number }>(`SELECT COUNT(*) AS count ${FROM_FILE}`, datastoreGuid, path)!
      .count;
  }

  removeForFile(datastoreGuid: string, path: string): void {
    this.#vault.run(`DELETE FROM local_ai_block_skeleton WHERE ${OF_FILE}`, datastoreGuid, path);
  }
}

function hashesOf({ metadata }: TempDbBlock): {
  readonly content: string | null;
  readonly structure: string | null;
} {
  const hashes = parseRecord(metadata)?.hashes as Record<string, string> | undefined;
  // A block without hashes is stored with null in both columns.
  return { content: hashes?.content ?? null, structure: hashes?.structure ?? null };
}
