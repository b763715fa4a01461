/*
 * Keeps all state of one export in a SQLite file: source blocks, transformations, references,
 * losses, the queue of documents and the progress of stages. Blocks arrive either in batches,
 * followed by `computeTreeMetadata`, or by `copyDatastore`, which writes their places itself.
 * References are then resolved against the stored blocks, and what stays pending can be marked as
 * unresolvable. Trees are read back whole if small, and through an open cursor if large. Every
 * access goes through one connection, which exists only between `initialize` or `openForReading`
 * and `close`.
 */
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type CopiedDatastore, copyDatastore } from "./copy-datastore.ts";
import { insertTransformations, type PlannedTransformation } from "./insert-transformations.ts";
import { orderTree } from "./order-tree.ts";
import { IS_PLAIN_TEXT } from "./plain-text.ts";
import type {
  BlockRange,
  CountedBlocks,
  DocumentRow,
  ExportQueueRow,
  FolderRow,
  LossRecord,
  NewBlockReference,
  NewSourceBlock,
  PlannedPath,
  ReferenceStats,
  RootRow,
  SourceBlockRow,
  TransformedTreeRow,
  TreeRow,
} from "./rows.ts";
import { INDEX_OF_UIDS, WORKING_DATABASE_SCHEMA } from "./schema.ts";
import {
  COMPUTE_TREE_METADATA,
  SELECT_DOCUMENT,
  SELECT_TRANSFORMED_TREE,
  SELECT_TREE,
  SELECT_UNORDERED_DOCUMENT,
} from "./tree-queries.ts";

export interface ExportTempDatabaseConfig {
  readonly exportId: string;
  readonly dbPath: string;
  readonly debug?: boolean;
}

/**
 * Lets `iterateDocument` fill in texts on rows it has just read, though their type is read-only
 * elsewhere.
 */
type Writable<Row> = { -readonly [Column in keyof Row]: Row[Column] };

/**
 * Applied in this order to a new file. The page size has to come before WAL and the schema, as
 * SQLite cannot change it in WAL mode. A negative cache size counts KiB, not pages.
 * `copyDatastore` later overrides the journal, synchronous, cache and foreign key settings on the
 * same connection.
 */
const SETTINGS = [
  // Blocks come and go by the thousands, never one by one.
  "page_size = 16384",
  "journal_mode = WAL",
  "synchronous = NORMAL",
  "cache_size = -64000",
  "temp_store = MEMORY",
  "foreign_keys = ON",
];

/**
 * Queries ask for one row more than this: 1000 rows back mean the tree is complete, 1001 mean that
 * there is more and a cursor takes over.
 */
const SMALL_TREE_ROWS = 1000;

/**
 * The order of the columns must match the values listed in `insertSourceBlocksBatch`. Root and
 * depth are not set here, which is why `computeTreeMetadata` has to follow.
 */
const INSERT_SOURCE_BLOCK = `
  INSERT INTO source_blocks (
    _id, source_uid, content, container, sequence, annotations_text, annotations_blocks, annotations_marks, metadata,
    ctime, mtime
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * The target is known by its uid alone at this point; `target_block_id` is filled in when
 * references are resolved.
 */
const INSERT_REFERENCE = `
  INSERT INTO block_references (
    reference_id, source_block_id, target_block_uid, reference_type, reference_content, status
  ) VALUES (?, ?, ?, ?, ?, ?)`;

const INSERT_LOSS = `
  INSERT INTO losses (
    loss_id, block_id, reference_id, transformation_id, loss_type, loss_category, loss_description, is_recoverable,
    recovery_method, created_at
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * Uids need not be unique, so the lowest id wins. The last condition leaves references without a
 * match pending, instead of marking them resolved with a null target.
 */
const RESOLVE_REFERENCES = `
  UPDATE block_references
  SET target_block_id = (SELECT MIN(_id) FROM source_blocks WHERE source_uid = target_block_uid),
    status = 'RESOLVED', resolved_at = ?
  WHERE status = 'PENDING' AND target_block_uid IN (SELECT source_uid FROM source_blocks)`;

// Such links name a page, not the id that the source gives its block.
const RESOLVE_PAGE_LINKS = `
  WITH pages AS MATERIALIZED (
    SELECT content AS name, MIN(_id) AS _id FROM source_blocks WHERE container IS NULL GROUP BY content
  )
  UPDATE block_references SET target_block_id = pages._id, status = 'RESOLVED', resolved_at = ?
  FROM pages WHERE target_block_uid = pages.name AND status = 'PENDING' AND reference_type = 'wikilink'`;

/** The private database in which the stages of one export work. */
export class ExportTempDatabase {
  readonly #config: ExportTempDatabaseConfig;
  /**
   * Undefined until the database is opened, and again after `close`.
   */
  #connection: QueryConnection | undefined;

  constructor(config: ExportTempDatabaseConfig) {
    this.#config = config;
  }

  get raw(): Database.Database {
    return this.#db.raw;
  }

  async initialize(): Promise<void> {
    const { dbPath, exportId } = this.#config;
    const raw = new Database(dbPath);
    // Must be set before the calls of `execute` below, which reach the database through it.
    this.#connection = new QueryConnection(raw);
    for (const setting of SETTINGS) raw.pragma(setting);
    raw.exec(WORKING_DATABASE_SCHEMA);
    const insert = "INSERT INTO export_metadata (key, value) VALUES (?, ?)";
    this.execute(insert, ["export_id", exportId]);
    this.execute(insert, ["created_at", String(Date.now())]);
    this.#debug(`Initialized at ${dbPath}`);
  }

  /** From here on, other threads can read while this one writes. It takes a log of changes, which has its price. */
  shareWithReaders(): void {
    // Needed after `copyDatastore`, which leaves the database with a rollback journal. SQLite
    // cannot switch to WAL inside a transaction, so call it outside of one.
    this.raw.pragma("journal_mode = WAL");
  }

  /** For a further thread, while another one fills the database. */
  openForReading(): void {
    // Neither settings nor schema are applied, and a read-only connection does not create a file,
    // so `initialize` must have run on another instance before.
    this.#connection = new QueryConnection(new Database(this.#config.dbPath, { readonly: true }));
  }

  /**
   * A second call does nothing, and `initialize` or `openForReading` may open a connection again.
   */
  async close(): Promise<void> {
    this.#connection?.raw.close();
    this.#connection = undefined;
  }

  /** The rows of a query, or what a statement has changed. */
  execute<Row = Record<string, unknown>>(sql: string, parameters?: readonly unknown[]): Row[];
  /**
   * The first word decides which way a statement goes. Anything but SELECT or WITH yields a single
   * row, such as `{ changes: 1, lastInsertRowid: 7 }` after an insert.
   */
  execute(sql: string, parameters: readonly unknown[] = []): unknown[] {
    if (/^\s*(?:SELECT|WITH)/i.test(sql)) return this.#db.all(sql, ...parameters);
    const { changes, lastInsertRowid } = this.#db.run(sql, ...parameters);
    return [{ changes, lastInsertRowid }];
  }

  /** For work in many steps. What was done before a failure stays. */
  async inOneTransaction<Result>(work: () => Promise<Result>): Promise<Result> {
    // SQLite refuses a BEGIN within a transaction, so calls cannot be nested or overlap. Whatever
    // else uses this connection while `work` is awaited becomes part of the same transaction.
    this.raw.exec("BEGIN");
    try {
      return await work();
    } finally {
      // Runs after a failure too; the error reaches the caller once the commit is done.
      this.raw.exec("COMMIT");
    }
  }

  /**
   * Has to come before the other marks of a stage: they only update its row, and change nothing
   * without one.
   */
  async initStageStats(stage: string): Promise<void> {
    this.#db.run("INSERT INTO stage_stats (stage, status) VALUES (?, 'pending')", stage);
  }

  async markStageRunning(stage: string): Promise<void> {
    const sql = "UPDATE stage_stats SET status = 'running', started_at = ? WHERE stage = ?";
    this.#db.run(sql, Date.now(), stage);
  }

  async markStageCompleted(stage: string): Promise<void> {
    this.#endStage(stage, "completed");
  }

  async markStageFailed(stage: string): Promise<void> {
    this.#endStage(stage, "failed");
  }

  /** Containers must be stored before what they contain, or the batch fails. */
  async insertSourceBlocksBatch(blocks: readonly NewSourceBlock[]): Promise<void> {
    this.#insertAll(INSERT_SOURCE_BLOCK, blocks, (block) => [
      block._id,
      block.source_uid,
      block.content,
      block.container,
      block.sequence,
      block.annotations_text,
      block.annotations_blocks,
      block.annotations_marks,
      block.metadata,
      block.ctime ?? null,
      block.mtime ?? null,
    ]);
    this.#debug(`Inserted ${blocks.length} source blocks`);
  }

  /** Copies blocks of the vault, with their places in the trees of their datastore. */
  async copyDatastore(source: CopiedDatastore): Promise<void> {
    // Writes root and depth along with each block, so `computeTreeMetadata` is not needed
    // afterwards.
    copyDatastore(this.raw, source);
  }

  /** Needed after batches alone. */
  async computeTreeMetadata(): Promise<void> {
    this.#db.run(COMPUTE_TREE_METADATA);
    this.#debug("Computed tree metadata");
  }

  /**
   * Roots with equal sequence numbers follow each other by id, which keeps the order the same in
   * each run.
   */
  async getRootBlockIds(): Promise<number[]> {
    const sql = "SELECT _id FROM source_blocks WHERE container IS NULL ORDER BY sequence, _id";
    return this.#db.all<{ _id: number }>(sql).map(({ _id }) => _id);
  }

  countRoots(): number {
    const sql = "SELECT COUNT(*) AS count FROM source_blocks WHERE container IS NULL";
    return this.#db.get<{ count: number }>(sql)!.count;
  }

  /** In the order of their ids in the list. */
  getRoots(ids: readonly number[]): RootRow[] {
    // The ids travel as one JSON text, so a list of any length needs just one parameter. For [7,
    // 3] the keys are 0 and 1, and sorting by them returns 7 before 3. The cross join makes SQLite
    // walk the list and look up each block. Ids without a block are left out.
    const sql = `
      SELECT block._id, source_uid, content, metadata, annotations_text, annotations_blocks, annotations_marks, folder
      FROM json_each(?) AS wanted CROSS JOIN source_blocks AS block ON block._id = wanted.value ORDER BY wanted.key`;
    return this.#db.all<RootRow>(sql, JSON.stringify(ids));
  }

  getFolders(): FolderRow[] {
    return this.#db.all<FolderRow>("SELECT _id, container, name FROM folders");
  }

  hasRootsOutsideOfFolders(): boolean {
    const sql = "SELECT 1 FROM source_blocks WHERE container IS NULL AND folder IS NULL LIMIT 1";
    return this.#db.get(sql) !== undefined;
  }

  /**
   * Opens no transaction of its own: unless the caller has begun one, each row is committed
   * separately.
   */
  insertDocuments(documents: readonly PlannedPath[]): void {
    const statement = this.raw.prepare("INSERT INTO documents (root_id, path, title) VALUES (?, ?, ?)");
    for (const { root_id, path, title } of documents) statement.run(root_id, path, title ?? null);
  }

  hasDocuments(): boolean {
    return this.#db.get("SELECT 1 FROM documents LIMIT 1") !== undefined;
  }

  /** In the order of their roots in the list. */
  getDocuments(rootIds: readonly number[]): PlannedPath[] {
    // A root without a document has no row in the result, so match rows by `root_id` and not by
    // their position in the list.
    const sql = `SELECT root_id, documents.path FROM json_each(?) AS wanted CROSS JOIN documents ON root_id = wanted.value
      ORDER BY wanted.key`;
    return this.#db.all<PlannedPath>(sql, JSON.stringify(rootIds));
  }

  /**
   * An empty table has no maximum; the depth is 0 then, as it is for roots alone.
   */
  async getMaxTreeDepth(): Promise<number> {
    return this.#db.get<{ depth: number }>("SELECT COALESCE(MAX(tree_depth), 0) AS depth FROM source_blocks")!
      .depth;
  }

  /** Divides all blocks into ranges of at most this many. The caller may write between two of them. */
  *listBlockRanges(size: number): Generator<CountedBlocks> {
    // With ids 1, 2, 5 and 9 and a size of 2, the ranges are 1 to 2 and 5 to 9. The minimum of
    // `isPlain` is 1 only if every block in the range is plain text; one other block makes it 0.
    const sql = `SELECT MIN(_id) AS first, MAX(_id) AS last, COUNT(*) AS count, MIN(isPlain) AS isPlain
      FROM (SELECT _id, IIF(${IS_PLAIN_TEXT}, 1, 0) AS isPlain FROM source_blocks WHERE _id > ? ORDER BY _id LIMIT ?)`;
    // Lies below any id in practice, negative ones included, because the query takes only ids
    // greater than the cursor.
    let cursor = Number.MIN_SAFE_INTEGER;
    while (true) {
      // Each range is a finished query, so no cursor is open while the caller works. An aggregate
      // returns a row even when no blocks are left, so the end shows in the count, not in a
      // missing row.
      const range = this.#db.get<BlockRange & { count: number; isPlain: number }>(sql, cursor, size)!;
      if (range.count === 0) return;
      yield { ...range, isPlain: range.isPlain === 1 };
      cursor = range.last;
    }
  }

  /**
   * Both ends are included, as `listBlockRanges` gives them.
   */
  getSourceBlocks({ first, last }: BlockRange): SourceBlockRow[] {
    const sql = "SELECT * FROM source_blocks WHERE _id BETWEEN ? AND ? ORDER BY _id";
    return this.#db.all<SourceBlockRow>(sql, first, last);
  }

  async insertTransformationsBatch(transformations: readonly PlannedTransformation[]): Promise<void> {
    this.#db.transaction(() => insertTransformations(this.raw, transformations));
  }

  async insertReferencesBatch(references: readonly NewBlockReference[]): Promise<void> {
    this.#insertAll(INSERT_REFERENCE, references, (row) => [
      row.reference_id,
      row.source_block_id,
      row.target_block_uid,
      row.reference_type,
      row.reference_content,
      row.status,
    ]);
  }

  /** Gives how many pending references have their target in the export. */
  async resolveReferencesIntraExport(): Promise<number> {
    // Comes before the updates, the first of which looks up blocks by `source_uid`;
    // `copyDatastore` drops `idx_source_blocks_uid` to begin with.
    this.#db.run(INDEX_OF_UIDS);
    const now = Date.now();
    // Uids go first, and page names are tried only for what is still pending. As each statement
    // takes pending rows only, no reference is counted twice.
    const changes =
      this.#db.run(RESOLVE_REFERENCES, now).changes + this.#db.run(RESOLVE_PAGE_LINKS, now).changes;
    this.#debug(`Resolved ${changes} references`);
    return changes;
  }

  /**
   * Call it after `resolveReferencesIntraExport`, which looks at pending references only and would
   * find none left.
   */
  async markUnresolvableReferences(): Promise<number> {
    return this.#db.run("UPDATE block_references SET status = 'UNRESOLVABLE' WHERE status = 'PENDING'")
      .changes;
  }

  async getReferenceStats(): Promise<ReferenceStats> {
    // Grouping yields no row for a status that does not occur, hence the zeros. A status outside
    // these four is ignored.
    const stats: Record<string, number> = { pending: 0, resolved: 0, unresolvable: 0, deferred: 0 };
    const rows = this.#db.all<{ status: string; count: number }>(
      "SELECT LOWER(status) AS status, COUNT(*) AS count FROM block_references GROUP BY 1",
    );
    for (const { status, count } of rows) if (status in stats) stats[status] = count;
    return stats as unknown as ReferenceStats;
  }

  async recordLoss(loss: LossRecord): Promise<void> {
    await this.recordLossesBatch([loss]);
  }

  async recordLossesBatch(losses: readonly LossRecord[]): Promise<void> {
    // The driver cannot bind booleans, so `is_recoverable` is stored as 1 or 0 and turned back in
    // `getLossReport`.
    this.#insertAll(INSERT_LOSS, losses, (row) => [
      row.loss_id,
      row.block_id,
      row.reference_id,
      row.transformation_id,
      row.loss_type,
      row.loss_category,
      row.loss_description,
      row.is_recoverable ? 1 : 0,
      row.recovery_method,
      row.created_at,
    ]);
  }

  /** All losses, one by one: there may be millions. Nothing can be written meanwhile. */
  *getLossReport(): Generator<LossRecord> {
    // The query starts when the first row is asked for. Leaving the loop early closes the cursor,
    // whereas a generator kept half-read goes on blocking writes.
    const rows = this.raw.prepare("SELECT * FROM losses ORDER BY id").iterate();
    for (const row of rows as Iterable<LossRecord>)
      yield { ...row, is_recoverable: Boolean(row.is_recoverable) };
  }

  countLosses(): number {
    return this.#db.get<{ count: number }>("SELECT COUNT(*) AS count FROM losses")!.count;
  }

  async queueTreeForExport(rootId: number, filename: string, blockCount: number): Promise<void> {
    const sql = "INSERT INTO export_queue (root_block_id, filename, block_count) VALUES (?, ?, ?)";
    this.#db.run(sql, rootId, filename, blockCount);
  }

  /** In one step, for a document that is written already. */
  async addCompletedTree(
    rootId: number,
    filename: string,
    blockCount: number,
    fileSizeBytes: number,
  ): Promise<void> {
    const sql = `
      INSERT INTO export_queue (root_block_id, filename, block_count, status, started_at, completed_at, file_size)
      VALUES (?, ?, ?, 'COMPLETED', ?, ?, ?)`;
    // One moment serves as start and end, since the writing itself was not timed here.
    const now = Date.now();
    this.#db.run(sql, rootId, filename, blockCount, now, now, fileSizeBytes);
  }

  async markTreeWriting(rootId: number): Promise<void> {
    // The plus leaves the value unchanged. A root that was never queued matches no row, and
    // nothing reports it; the same goes for the two methods below.
    const sql = "UPDATE export_queue SET status = 'WRITING', started_at = ? WHERE root_block_id = +?";
    this.#db.run(sql, Date.now(), rootId);
  }

  async markTreeCompleted(rootId: number, fileSizeBytes: number): Promise<void> {
    const sql =
      "UPDATE export_queue SET status = 'COMPLETED', completed_at = ?, file_size = ? WHERE root_block_id = +?";
    this.#db.run(sql, Date.now(), fileSizeBytes, rootId);
  }

  async markTreeFailed(rootId: number, message: string): Promise<void> {
    const sql =
      "UPDATE export_queue SET status = 'FAILED', completed_at = ?, error_message = ? WHERE root_block_id = +?";
    this.#db.run(sql, Date.now(), message, rootId);
  }

  countFailedTrees(): number {
    const sql = "SELECT COUNT(*) AS count FROM export_queue WHERE status = 'FAILED'";
    return this.#db.get<{ count: number }>(sql)!.count;
  }

  async getExportQueueStatus(): Promise<ExportQueueRow[]> {
    return this.#db.all<ExportQueueRow>("SELECT * FROM export_queue ORDER BY id");
  }

  /** Each block directly before what it contains. */
  async loadTree(rootId: number): Promise<TreeRow[]> {
    return this.#db.all<TreeRow>(SELECT_TREE, rootId);
  }

  /**
   * Holds the whole tree in memory, however large it is.
   */
  async loadTreeWithTransformations(rootId: number): Promise<TransformedTreeRow[]> {
    return [...this.iterateTreeWithTransformations(rootId)];
  }

  /** The same rows one by one: a tree can be a whole archive. Nothing can be written meanwhile. */
  iterateTreeWithTransformations(rootId: number): IterableIterator<TransformedTreeRow> {
    return this.#iterateTree(SELECT_TRANSFORMED_TREE, rootId);
  }

  /** The blocks of a root with what documents need of them. */
  iterateDocument(rootId: number): IterableIterator<DocumentRow> {
    // Small documents are read without an order and sorted in JavaScript. For larger ones these
    // rows are dropped, and the ordered query starts afresh with a cursor, during which nothing
    // can be written.
    const sql = `${SELECT_UNORDERED_DOCUMENT} LIMIT ${SMALL_TREE_ROWS + 1}`;
    const rows = this.#db.all<Writable<DocumentRow>>(sql, rootId);
    if (rows.length > SMALL_TREE_ROWS) {
      return this.raw.prepare<[number], DocumentRow>(SELECT_DOCUMENT).iterate(rootId);
    }
    // Only null gives way to the source text; a transformation that produced an empty string keeps
    // it.
    for (const row of rows) row.transformed_content ??= row.content;
    return orderTree(rows, rootId).values();
  }

  getSourceBlock(id: number): SourceBlockRow | undefined {
    return this.#db.get<SourceBlockRow>("SELECT * FROM source_blocks WHERE _id = ?", id);
  }

  /**
   * The one way to the connection, so that use before opening or after closing fails with a clear
   * message.
   */
  get #db(): QueryConnection {
    if (!this.#connection) throw new Error("Database not initialized");
    return this.#connection;
  }

  // Most trees are small, and reading these at once takes half the time.
  #iterateTree<Row>(sql: string, rootId: number): IterableIterator<Row> {
    // The limit is appended to the text, so `sql` must not end in a limit or a semicolon of its
    // own.
    const rows = this.#db.all<Row>(`${sql} LIMIT ${SMALL_TREE_ROWS + 1}`, rootId);
    if (rows.length <= SMALL_TREE_ROWS) return rows.values();
    return this.raw.prepare<[number], Row>(sql).iterate(rootId);
  }

  /**
   * Failed stages get their end in `completed_at`, too.
   */
  #endStage(stage: string, status: "completed" | "failed"): void {
    const sql = "UPDATE stage_stats SET status = ?, completed_at = ? WHERE stage = ?";
    this.#db.run(sql, status, Date.now(), stage);
  }

  /**
   * Stores all rows or none: an error in one undoes those before it. `toValues` must give its
   * values in the order of the placeholders in `sql`.
   */
  #insertAll<Row>(sql: string, rows: readonly Row[], toValues: (row: Row) => unknown[]): void {
    const statement = this.raw.prepare(sql);
    this.#db.transaction(() => {
      for (const row of rows) statement.run(...toValues(row));
    });
  }

  #debug(message: string): void {
    if (this.#config.debug) console.debug(`[ExportTempDatabase] ${message}`);
  }
}
