/*
 * Reads the blocks of one datastore straight from the vault's database, which it opens for reading
 * only and holds until `close`. `blocksAfter` walks them in row order and can go on from an
 * earlier block's position, while `findBlock` and `findRepetition` look up single blocks, starting
 * from a `source_uid`.
 */
import Database from "better-sqlite3";
import { takePage } from "../../../libs/pages.ts";
import type { EmbeddingSource, SourceBlock } from "./embedding-source.ts";
import { bodyTextOf, type EmbeddedBlock } from "./embedding-text-context.ts";
import { BLANKS } from "./has-text.ts";

const COLUMNS = `
  block._id AS rowId, block.source_uid, block.content, block.annotations_text, block.metadata,
  block.is_boundary, parent.source_uid AS container, block.structure_type, block.id_path`;
/**
 * A left join, so blocks without a container stay in the result, with null as their container.
 */
const WITH_PARENT = "LEFT JOIN block AS parent ON parent._id = block.container";

type BlockRow = Omit<SourceBlock, "position"> & { readonly rowId: number };

/** All that a vault holds of a datastore. */
export class DatastoreSource implements EmbeddingSource {
  readonly isWhole = true;
  readonly #vault: Database.Database;
  readonly #datastoreId: number;
  readonly #onlyRemovals: boolean;
  readonly #findBlock: Database.Statement<unknown[], EmbeddedBlock>;
  readonly #findRepetition: Database.Statement<unknown[], string>;

  /** With `onlyRemovals`, all of its vectors go and none come. */
  constructor(vaultDbPath: string, datastoreId: number, onlyRemovals: boolean) {
    this.#onlyRemovals = onlyRemovals;
    this.#vault = new Database(vaultDbPath, { readonly: true, fileMustExist: true });
    this.#datastoreId = datastoreId;
    // Left to itself, the database goes through all of the datastore.
    this.#findBlock = this.#vault.prepare(
      `SELECT ${COLUMNS} FROM block INDEXED BY idx_block_source_uid ${WITH_PARENT}
        WHERE block.source_uid = ? AND block.datastore = ? LIMIT 1`,
    );
    // Looks among the blocks directly inside the given one for one that says exactly `text`, once
    // blanks are trimmed off its ends. In SQLite, `CROSS JOIN` fixes the order: first the
    // container by its uid, then its members.
    this.#findRepetition = this.#vault
      .prepare<unknown[], string>(
        `SELECT block.source_uid FROM block AS whole INDEXED BY idx_block_source_uid
          CROSS JOIN block INDEXED BY idx_block_container_sequence ON block.container = whole._id
          WHERE whole.source_uid = @sourceUid AND whole.datastore = @datastore
            AND trim(block.content, @blanks) = @text LIMIT 1`,
      )
      .pluck();
  }

  removedBlocks(): Iterable<string> {
    return [];
  }

  formerNames(): Iterable<string> {
    return [];
  }

  /** Page by page: an open query would keep the vault's log from being folded. The position is the block's row. */
  *blocksAfter(position: string | undefined): Iterable<SourceBlock> {
    if (this.#onlyRemovals) return;
    const nextPage = this.#vault.prepare<unknown[], BlockRow>(
      `SELECT ${COLUMNS} FROM block INDEXED BY idx_block_datastore ${WITH_PARENT}
        WHERE block.datastore = ? AND block._id > ? ORDER BY block._id`,
    );
    // Without a position, reading starts after row 0; the row of a given position isn't read
    // again.
    let lastRowId = Number(position ?? 0);
    while (true) {
      const page = takePage(nextPage.iterate(this.#datastoreId, lastRowId));
      for (const { rowId, ...block } of page) {
        if (bodyTextOf(block)) yield { ...block, position: String(rowId) };
      }
      // Taken from the page, not from the last block yielded: blocks without text move the reading
      // on too, so a page that holds nothing else neither ends it nor comes again.
      const last = page.at(-1);
      if (!last) return;
      lastRowId = last.rowId;
    }
  }

  findBlock(sourceUid: string): EmbeddedBlock | undefined {
    return this.#findBlock.get(sourceUid, this.#datastoreId);
  }

  findRepetition(sourceUid: string, text: string): string | undefined {
    return this.#findRepetition.get({ sourceUid, text, datastore: this.#datastoreId, blanks: BLANKS });
  }

  close(): void {
    this.#vault.close();
  }
}
