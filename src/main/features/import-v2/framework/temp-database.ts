/*
 * Stores and reads back what the stages of an import work on: blocks, parts of the source, effects
 * to undo, stage times, and the resources, data sources, validation entries and analyses that
 * plugins park. The SQL goes through methods inherited from TempDbConnection, so the database must
 * be open before the first statement. Most methods are async in their signature only: the
 * statement runs within the call, and a failure becomes a rejected promise. Lists are inserted in
 * one transaction, and tables that may be long are read through #pagesById. After a write,
 * tableWritten makes the size summary forget what it knew of that table.
 */
import { RECOMMENDED_BATCH_SIZE } from "../../../libs/pages.ts";
import type {
  DataSourceArtifact,
  ImportedDataSource,
  NewValidationEntry,
  ResourceArtifact,
  ValidationEntry,
  ValidationSeverity,
} from "./import-artifacts.ts";
import type {
  EffectFilter,
  EffectInput,
  EffectStats,
  ImportEffect,
  ImportEffectType,
} from "./import-effect.ts";
import type { NewStateRow } from "./new-state-row.ts";
import type { UnreadReport } from "./plugin-context.ts";
import type { ResourceReference } from "./resource-reference.ts";
import type { SourcePart } from "./source-part.ts";
import type { StageStats } from "./stage-stats.ts";
import type { TempDbBlock } from "./temp-db-block.ts";
import { TempDbConnection } from "./temp-db-connection.ts";
import { type ImportTempDbShapeSummary, TempDbShape } from "./temp-db-shape.ts";
import type { DiffType } from "./write-block-row.ts";

/**
 * The columns stand in the order in which #insertNewState passes its fourteen values; a change to
 * one needs the same change to the other.
 */
const INSERT_NEW_STATE = `
  INSERT INTO new_state (
    source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container, sequence,
    annotations_text, annotations_blocks, annotations_marks, additional_dates, metadata
  ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

// Thousands of entries can fail of which only the same can be said. Each block is compared with every line here.
const INSERT_PART = `
  INSERT INTO source_part (name, kind, state) SELECT name, kind, state
  FROM (SELECT ? AS name, ? AS kind, ? AS state) AS new WHERE NOT EXISTS (
    SELECT 1 FROM source_part AS old WHERE (old.name, old.kind, old.state) = (new.name, new.kind, new.state))`;

const INSERT_EFFECT = `
  INSERT INTO import_effects (effect_type, target_id, previous_state, new_state, file_path, timestamp)
  VALUES (?, ?, ?, ?, ?, ?)`;

/**
 * The aliases give the rows the field names of ImportEffect, so they are returned without mapping.
 * Both states stay JSON text.
 */
const SELECT_EFFECTS = `
  SELECT id, effect_type AS effectType, target_id AS targetId, previous_state AS previousState,
    new_state AS newState, file_path AS filePath, timestamp
  FROM import_effects`;

const SELECT_STAGE_STATS = `
  SELECT stage, started_at AS startedAt, completed_at AS completedAt, rows_read AS rowsRead,
    rows_written AS rowsWritten, error_count AS errorCount, status
  FROM stage_stats`;

/**
 * A row as SELECT * gives it, with the column names of the table and null for what the plugin left
 * out. toResourceReference turns it into what callers get.
 */
interface ResourceRow {
  readonly id: number;
  readonly source_path: string;
  readonly original_name: string;
  readonly referenced_by: string;
  readonly resource_type: string;
  readonly mime_type: string | null;
  readonly size_bytes: number | null;
  readonly sha256: string | null;
}

interface ValidationRow {
  readonly id: number;
  readonly import_file_index: number;
  readonly severity: ValidationSeverity;
  readonly note_title: string;
  readonly message: string;
  readonly code: string | null;
  readonly details_json: string | null;
}

/**
 * The private database in which one import works before anything reaches the vault. Whatever can be large is read in
 * pages, each a query of its own, so that the caller may write between them.
 */
export class TempDatabase extends TempDbConnection {
  readonly #shape = new TempDbShape(this);

  async insertNewStateBlock(block: TempDbBlock): Promise<void> {
    this.#insertNewState(block);
  }

  async insertNewStateBlocksBatch(blocks: readonly TempDbBlock[]): Promise<void> {
    this.transactionSync(() => {
      for (const block of blocks) this.#insertNewState(block);
    });
  }

  /**
   * A report that names a missing part is stored as "unchanged" even when it isn't marked so
   * itself. Only a report with neither becomes "unread".
   */
  insertUnreadSync(report: UnreadReport): void {
    const isUnchanged = report.isUnchanged || report.missingPart !== undefined;
    this.#insertPart(report, isUnchanged ? "unchanged" : "unread");
  }

  insertReadPartsSync(parts: readonly SourcePart[]): void {
    this.transactionSync(() => {
      for (const part of parts) this.#insertPart(part, "read");
    });
  }

  /**
   * The kind keeps a uid and a beginning of the same text apart. INSERT_PART skips a line that
   * equals an old one in name, kind and state, so { uid: "a" } given twice as read leaves one row.
   */
  #insertPart(part: SourcePart, state: "read" | "unread" | "unchanged"): void {
    const [name, kind] = "uid" in part ? [part.uid, "block"] : [part.rootsFrom, "beginning"];
    this.run(INSERT_PART, name, kind, state);
  }

  async getNewStateCount(): Promise<number> {
    return this.#count("SELECT COUNT(*) AS count FROM new_state");
  }

  async *iterateChangedNewState(
    pageSize = RECOMMENDED_BATCH_SIZE,
    diffTypes: readonly DiffType[] = ["added", "modified"],
  ): AsyncGenerator<NewStateRow[]> {
    // Without types no block can match, so no query is needed.
    if (diffTypes.length === 0) return;
    // One placeholder for each type, "?, ?" for the default two. The values are bound between the
    // last id and the page size, which is the order #pagesById keeps. EXISTS gives a block once,
    // however many lines of diff_result carry its uid.
    const types = diffTypes.map(() => "?").join(", ");
    yield* this.#pagesById<NewStateRow>(
      `SELECT * FROM new_state
       WHERE id > ? AND EXISTS (
         SELECT 1 FROM diff_result
         WHERE diff_result.source_uid = new_state.source_uid AND diff_type IN (${types})
       )
       ORDER BY id LIMIT ?`,
      pageSize,
      diffTypes,
    );
  }

  /**
   * Goes on from the last uid and not from an offset, so the caller may delete the duplicates of a
   * page before it asks for the next. With the duplicates a, b, c and d in pages of two, an offset
   * of 2 would skip c and d once a and b are cleaned up.
   */
  async *iterateDuplicateSourceUids(pageSize = 500): AsyncGenerator<string[]> {
    let cursor = "";
    while (true) {
      const rows = this.all<{ source_uid: string }>(
        `SELECT source_uid FROM new_state WHERE source_uid > ?
         GROUP BY source_uid HAVING COUNT(*) > 1 ORDER BY source_uid LIMIT ?`,
        cursor,
        pageSize,
      );
      const page = rows.map((row) => row.source_uid);
      const last = page.at(-1);
      // Ends at an empty page, and also when the last uid doesn't lie beyond the cursor, since the
      // loop could then go round forever. The database compares the two because the query sorts by
      // its order.
      if (last === undefined || (cursor && !this.#sortsAfter(last, cursor))) return;
      cursor = last;
      yield page;
    }
  }

  /** Keeps the oldest root, or the oldest block when none is a root. */
  async deleteDuplicateVictimsForSourceUid(sourceUid: string): Promise<number> {
    // "container IS NOT NULL" is 0 for a root and 1 for any other block, so roots sort first and
    // the id decides among equals. If row 1 has a container and rows 2 and 3 are roots, the order
    // is 2, 3, 1: row 2 stays and the result is 2 deleted rows.
    const { changes } = this.run(
      `DELETE FROM new_state WHERE source_uid = ? AND id <> (
         SELECT id FROM new_state WHERE source_uid = ? ORDER BY container IS NOT NULL, id LIMIT 1
       )`,
      sourceUid,
      sourceUid,
    );
    return changes;
  }

  async getDiffStats(): Promise<Record<DiffType, number>> {
    // GROUP BY gives no row for a type that doesn't occur, so all four start at 0.
    const stats = { added: 0, modified: 0, deleted: 0, unchanged: 0 };
    const rows = this.all<{ diff_type: DiffType; count: number }>(
      "SELECT diff_type, COUNT(*) AS count FROM diff_result GROUP BY diff_type",
    );
    for (const { diff_type, count } of rows) stats[diff_type] = count;
    return stats;
  }

  /**
   * MAX over an empty table is NULL, which becomes 0 here. The result alone doesn't tell an empty
   * hierarchy from one whose deepest level is 0.
   */
  getMaxLevelSync(): number {
    return this.#count("SELECT COALESCE(MAX(level), 0) AS count FROM hierarchy");
  }

  async recordEffect(effect: EffectInput): Promise<number> {
    return this.recordEffectSync(effect);
  }

  /**
   * Gives back the id of the new row, which also fixes the effect's place in the order of undoing.
   */
  recordEffectSync(effect: EffectInput): number {
    return this.#insertEffect(effect, Date.now());
  }

  async recordEffectsBatch(effects: readonly EffectInput[]): Promise<void> {
    this.recordEffectsBatchSync(effects);
  }

  recordEffectsBatchSync(effects: readonly EffectInput[]): void {
    if (effects.length === 0) return;
    // Read once, so the effects of a batch share one time. Their order rests on the id alone.
    const now = Date.now();
    this.transactionSync(() => {
      for (const effect of effects) this.#insertEffect(effect, now);
    });
  }

  /**
   * A filter left out is bound as null, and COALESCE then compares the column with itself, which
   * lets every row with a value through. A limit of 0 or none becomes -1, which SQLite takes as no
   * limit. The order can't be bound as an argument, so it is chosen from two fixed words.
   */
  async queryEffects({ effectType, targetId, order, limit }: EffectFilter = {}): Promise<ImportEffect[]> {
    return this.all<ImportEffect>(
      `${SELECT_EFFECTS}
       WHERE effect_type = COALESCE(?, effect_type) AND target_id = COALESCE(?, target_id)
       ORDER BY id ${order === "DESC" ? "DESC" : "ASC"} LIMIT ?`,
      effectType ?? null,
      targetId ?? null,
      limit || -1,
    );
  }

  /**
   * Later effects may build on earlier ones: a block that was inserted and then deleted has to be
   * put back before its insertion can be undone.
   */
  async getEffectsForRollback(): Promise<ImportEffect[]> {
    return this.queryEffects({ order: "DESC" });
  }

  async getEffectStats(): Promise<EffectStats> {
    const rows = this.all<{ type: ImportEffectType; count: number }>(
      "SELECT effect_type AS type, COUNT(*) AS count FROM import_effects GROUP BY effect_type",
    );
    // byType names only the types that occur, so a missing key means none.
    return {
      total: rows.reduce((sum, { count }) => sum + count, 0),
      byType: Object.fromEntries(rows.map(({ type, count }) => [type, count])),
    };
  }

  /** A stage that already has a row keeps it. */
  async initStageStats(stage: string): Promise<void> {
    this.run("INSERT OR IGNORE INTO stage_stats (stage) VALUES (?)", stage);
  }

  /**
   * Changes an existing row only: for a stage that initStageStats hasn't announced, nothing is
   * stored and nothing fails. Starting a stage again replaces started_at but leaves an earlier
   * completed_at in place.
   */
  async markStageRunning(stage: string): Promise<void> {
    this.run("UPDATE stage_stats SET status = 'running', started_at = ? WHERE stage = ?", Date.now(), stage);
  }

  async markStageCompleted(stage: string): Promise<void> {
    this.#endStage(stage, "completed");
  }

  async markStageFailed(stage: string): Promise<void> {
    this.#endStage(stage, "failed");
  }

  /**
   * Gives undefined for a stage that was never announced; one that was announced but hasn't
   * started has a row with null times.
   */
  async getStageStats(stage: string): Promise<StageStats | undefined> {
    return this.get<StageStats>(`${SELECT_STAGE_STATS} WHERE stage = ?`, stage);
  }

  /**
   * SQLite sorts NULL before any number, so stages that haven't started come first. The rowid
   * orders those with equal times.
   */
  async getAllStageStats(): Promise<StageStats[]> {
    return this.all<StageStats>(`${SELECT_STAGE_STATS} ORDER BY started_at, rowid`);
  }

  /** Holds sizes and counts only, so it may go into diagnostics. */
  async getMemoryShapeSummary(largestRowsPerTable = 3): Promise<ImportTempDbShapeSummary> {
    return this.#shape.summarize(largestRowsPerTable);
  }

  /**
   * The values follow the order of the columns. Optional fields are replaced by null only when
   * they are missing, so a size of 0 is stored as 0.
   */
  async insertResources(artifacts: readonly ResourceArtifact[]): Promise<void> {
    this.#insertAll(
      `INSERT INTO resources (import_file_index, source_path, original_name, referenced_by, resource_type,
         mime_type, size_bytes, sha256, payload_json)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      artifacts,
      ({ importFileIndex, reference, payload }) => [
        importFileIndex,
        reference.sourcePath,
        reference.originalName,
        reference.referencedBy,
        reference.resourceType,
        reference.mimeType ?? null,
        reference.sizeBytes ?? null,
        reference.sha256 ?? null,
        toJson(payload),
      ],
    );
  }

  /**
   * Hands out single references but reads them a page at a time, so a caller that stops early
   * leaves the later pages unread.
   */
  async *iterateResources(): AsyncGenerator<ResourceReference> {
    for await (const page of this.#pagesById<ResourceRow>(
      "SELECT * FROM resources WHERE id > ? ORDER BY id LIMIT ?",
    )) {
      yield* page.map(toResourceReference);
    }
  }

  async countResources(): Promise<number> {
    return this.#count("SELECT COUNT(*) AS count FROM resources");
  }

  async countResourcesByResourceType(): Promise<Map<string, number>> {
    const rows = this.all<{ type: string; count: number }>(
      "SELECT resource_type AS type, COUNT(*) AS count FROM resources GROUP BY resource_type",
    );
    return new Map(rows.map(({ type, count }) => [type, count]));
  }

  async insertDataSources(artifacts: readonly DataSourceArtifact[]): Promise<void> {
    this.#insertAll(
      "INSERT INTO data_sources (import_file_index, source_path, subdir_name, payload_json) VALUES (?, ?, ?, ?)",
      artifacts,
      ({ importFileIndex, dataSource, payload }) => [
        importFileIndex,
        dataSource.sourcePath,
        dataSource.subdirName,
        toJson(payload),
      ],
    );
  }

  async *iterateDataSources(): AsyncGenerator<ImportedDataSource> {
    // The query must select the id, because #pagesById takes its cursor from it. The loop below
    // leaves it out again.
    for await (const page of this.#pagesById<{ id: number } & ImportedDataSource>(
      `SELECT id, source_path AS sourcePath, subdir_name AS subdirName
       FROM data_sources WHERE id > ? ORDER BY id LIMIT ?`,
    )) {
      for (const { sourcePath, subdirName } of page) yield { sourcePath, subdirName };
    }
  }

  async countDataSources(): Promise<number> {
    return this.#count("SELECT COUNT(*) AS count FROM data_sources");
  }

  async insertValidationEntries(entries: readonly NewValidationEntry[]): Promise<void> {
    this.#insertAll(
      `INSERT INTO validation_entries (import_file_index, severity, note_title, message, code, details_json)
       VALUES (?, ?, ?, ?, ?, ?)`,
      entries,
      ({ importFileIndex, severity, noteTitle, message, code, details }) => [
        importFileIndex,
        severity,
        noteTitle,
        message,
        code ?? null,
        toJson(details),
      ],
    );
  }

  /**
   * Null for "all" lets each severity through, as the filters of queryEffects do. The limit is
   * passed on as it is, so unlike there 0 gives no entries.
   */
  async getValidationEntriesSample(
    severity: ValidationSeverity | "all",
    limit: number,
  ): Promise<ValidationEntry[]> {
    const rows = this.all<ValidationRow>(
      "SELECT * FROM validation_entries WHERE severity = COALESCE(?, severity) ORDER BY id LIMIT ?",
      severity === "all" ? null : severity,
      limit,
    );
    return rows.map(toValidationEntry);
  }

  async *iterateValidationEntries(): AsyncGenerator<ValidationEntry> {
    for await (const page of this.#pagesById<ValidationRow>(
      "SELECT * FROM validation_entries WHERE id > ? ORDER BY id LIMIT ?",
    )) {
      yield* page.map(toValidationEntry);
    }
  }

  async countValidationEntries(severity: ValidationSeverity): Promise<number> {
    return this.#count("SELECT COUNT(*) AS count FROM validation_entries WHERE severity = ?", severity);
  }

  /** One for each input that the plugin analysed. */
  async insertSourceAnalysis(analysis: object): Promise<void> {
    this.run("INSERT INTO source_analyses (payload_json) VALUES (?)", JSON.stringify(analysis));
  }

  /**
   * Reads all analyses at once, not in pages. The type is the caller's statement about the JSON,
   * which nothing here checks.
   */
  async getAllSourceAnalyses<Analysis = unknown>(): Promise<Analysis[]> {
    const rows = this.all<{ payload_json: string }>("SELECT payload_json FROM source_analyses ORDER BY id");
    return rows.map((row) => JSON.parse(row.payload_json));
  }

  /**
   * Overrides a hook of the connection. Without it the summary could show figures from before the
   * last write.
   */
  protected override tableWritten(table: string): void {
    this.#shape.forget(table);
  }

  /**
   * Flags are stored as 1 and 0, since SQLite has no boolean type. The caller decides about a
   * transaction: a single block goes without one, a batch shares one.
   */
  #insertNewState(block: TempDbBlock): void {
    this.run(
      INSERT_NEW_STATE,
      block.source_uid,
      block.content,
      block.ctime,
      block.mtime,
      block.structure_type,
      block.is_boundary ? 1 : 0,
      block.is_entry ? 1 : 0,
      block.container,
      block.sequence,
      block.annotations_text,
      block.annotations_blocks,
      block.annotations_marks,
      block.additional_dates,
      block.metadata,
    );
  }

  #insertEffect(effect: EffectInput, timestamp: number): number {
    const { lastInsertRowid } = this.run(
      INSERT_EFFECT,
      effect.effectType,
      effect.targetId,
      toJson(effect.previousState),
      toJson(effect.newState),
      effect.filePath ?? null,
      timestamp,
    );
    // Number() makes a plain number of a bigint as well.
    return Number(lastInsertRowid);
  }

  /**
   * toArgs must give its values in the order of the placeholders in the statement. An empty list
   * returns before a transaction is begun.
   */
  #insertAll<Item>(sql: string, items: readonly Item[], toArgs: (item: Item) => readonly unknown[]): void {
    if (items.length === 0) return;
    this.transactionSync(() => {
      for (const item of items) this.run(sql, ...toArgs(item));
    });
  }

  /**
   * Like markStageRunning, this touches only a stage that already has a row. started_at stays as
   * it is, even when it is null.
   */
  #endStage(stage: string, status: "completed" | "failed"): void {
    this.run(
      "UPDATE stage_stats SET status = ?, completed_at = ? WHERE stage = ?",
      status,
      Date.now(),
      stage,
    );
  }

  /**
   * The statement must give a column named count and always one row. COUNT and MAX without GROUP
   * BY do so even on an empty table, which is what the "!" relies on.
   */
  #count(sql: string, ...args: readonly unknown[]): number {
    return this.get<{ count: number }>(sql, ...args)!.count;
  }

  // SQLite orders texts by their bytes, JavaScript by UTF-16 units.
  #sortsAfter(text: string, other: string): boolean {
    // A comparison in SQLite gives 1 or 0, and the alias lets #count fetch it although nothing is
    // counted.
    return this.#count("SELECT ? > ? AS count", text, other) === 1;
  }

  /** The query takes the last id seen, its own arguments and the page size, in this order. */
  async *#pagesById<Row extends { readonly id: number }>(
    sql: string,
    pageSize = RECOMMENDED_BATCH_SIZE,
    args: readonly unknown[] = [],
  ): AsyncGenerator<Row[]> {
    // SQLite numbers rows from 1 by itself, so 0 lies before the first.
    let lastId = 0;
    // The query has to sort by id, or rows would be skipped when the cursor moves to the last one.
    // Five rows at a page size of 2 take four queries, for 2, 2, 1 and 0 rows. Rows that the
    // caller adds with higher ids in the meantime are still found.
    while (true) {
      const page = this.page<Row>(sql, lastId, ...args, pageSize);
      const last = page.at(-1);
      if (!last) return;
      lastId = last.id;
      yield page;
    }
  }
}

/**
 * Undefined and null both become NULL, so they can't be told apart when read. Anything else, 0 and
 * false included, is stored as JSON.
 */
function toJson(value: unknown): string | null {
  return value === undefined || value === null ? null : JSON.stringify(value);
}

/**
 * Columns that are NULL give no key at all, so a reference that came without a size comes back
 * without one. Comparing with null keeps a size of 0.
 */
function toResourceReference(row: ResourceRow): ResourceReference {
  return {
    sourcePath: row.source_path,
    originalName: row.original_name,
    referencedBy: row.referenced_by,
    resourceType: row.resource_type,
    ...(row.mime_type !== null && { mimeType: row.mime_type }),
    ...(row.size_bytes !== null && { sizeBytes: row.size_bytes }),
    ...(row.sha256 !== null && { sha256: row.sha256 }),
  };
}

/**
 * Missing codes and details give no key, as with resources. The details are parsed here, so
 * callers get the value and not its JSON text.
 */
function toValidationEntry(row: ValidationRow): ValidationEntry {
  return {
    id: row.id,
    importFileIndex: row.import_file_index,
    severity: row.severity,
    noteTitle: row.note_title,
    message: row.message,
    ...(row.code !== null && { code: row.code }),
    ...(row.details_json !== null && { details: JSON.parse(row.details_json) }),
  };
}
