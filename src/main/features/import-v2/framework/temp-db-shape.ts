/*
 * Counts the rows of an import's temporary tables, adds up the length of their texts and names the
 * largest rows by rowid, without giving out any content. A summary takes each table's measure from
 * memory if it has one for the same limit, and otherwise queries the database. Whoever writes to a
 * table must have it forgotten, or later summaries repeat the old numbers.
 */
import { messageOf } from "../../../libs/message-of.ts";
import type { TempDbConnection } from "./temp-db-connection.ts";

/** The measure of one table; it tells nothing of what the rows say. */
export interface ImportTempDbTableShape {
  readonly tableName: string;
  readonly rowCount: number;
  readonly approximateBytes: number;
  readonly largestRows: readonly { readonly rowId: number; readonly approximateBytes: number }[];
}

export interface ImportTempDbShapeWarning {
  readonly tableName: string;
  readonly code: "tempdb.shape.table-unavailable";
  readonly message: string;
}

export interface ImportTempDbShapeSummary {
  readonly version: 1;
  readonly capturedAtMs: number;
  readonly tableCount: number;
  readonly totalRows: number;
  readonly approximateBytes: number;
  readonly tables: readonly ImportTempDbTableShape[];
  readonly warnings?: readonly ImportTempDbShapeWarning[];
}

/**
 * These names go into the SQL as they are, so they must stay constants. A table needs a rowid to
 * be listed, which one made WITHOUT ROWID lacks.
 */
const MEASURED_COLUMNS = {
  new_state: [
    "source_uid",
    "content",
    "structure_type",
    "container",
    "annotations_text",
    "annotations_blocks",
    "annotations_marks",
    "additional_dates",
    "metadata",
  ],
  previous_state: ["source_uid", "content", "structure_type", "container", "metadata"],
  source_part: ["name"],
  diff_result: ["source_uid", "diff_type", "changes"],
  hierarchy: ["source_uid", "idPath"],
  parsed: ["source_uid", "offset_content"],
  import_effects: ["effect_type", "target_id", "previous_state", "new_state", "file_path"],
  stage_stats: ["stage", "status"],
  resources: [
    "source_path",
    "original_name",
    "referenced_by",
    "resource_type",
    "mime_type",
    "sha256",
    "payload_json",
  ],
  data_sources: ["source_path", "subdir_name", "payload_json"],
  validation_entries: ["severity", "note_title", "message", "code", "details_json"],
  source_analyses: ["payload_json"],
} as const;

/** Measures the tables of a temporary database, each of them only when it changed since the last time. */
export class TempDbShape {
  readonly #database: TempDbConnection;
  readonly #known = new Map<string, { readonly shape: ImportTempDbTableShape; readonly limit: number }>();

  constructor(database: TempDbConnection) {
    this.#database = database;
  }

  /** "*" forgets all tables. */
  forget(table: string): void {
    if (table === "*") this.#known.clear();
    else this.#known.delete(table);
  }

  summarize(largestRowsPerTable: number): ImportTempDbShapeSummary {
    const limit = Math.max(0, Math.floor(largestRowsPerTable));
    const tables: ImportTempDbTableShape[] = [];
    const warnings: ImportTempDbShapeWarning[] = [];
    for (const [tableName, columns] of Object.entries(MEASURED_COLUMNS)) {
      try {
        // A table that fails is not remembered, so the next summary tries it again.
        tables.push(this.#shapeOf(tableName, columns, limit));
      } catch (error) {
        warnings.push({ tableName, code: "tempdb.shape.table-unavailable", message: messageOf(error) });
      }
    }
    // The totals cover measured tables only: if one of the twelve fails, `tableCount` is 11 and
    // there is one warning.
    return {
      version: 1,
      capturedAtMs: Date.now(),
      tableCount: tables.length,
      totalRows: tables.reduce((sum, { rowCount }) => sum + rowCount, 0),
      approximateBytes: tables.reduce((sum, { approximateBytes }) => sum + approximateBytes, 0),
      tables,
      ...(warnings.length > 0 && { warnings }),
    };
  }

  #shapeOf(tableName: string, columns: readonly string[], limit: number): ImportTempDbTableShape {
    const known = this.#known.get(tableName);
    // One measure is kept per table, so asking for 5 rows and then for 3 measures again.
    if (known?.limit === limit) return known.shape;
    const shape = this.#measure(tableName, columns, limit);
    this.#known.set(tableName, { shape, limit });
    return shape;
  }

  /**
   * Without a WHERE, JOIN or GROUP, these queries don't make the connection build the indexes of
   * `new_state` early.
   */
  #measure(tableName: string, columns: readonly string[], limit: number): ImportTempDbTableShape {
    // Counts characters, not bytes. Without COALESCE a single null would make the whole row's sum
    // null; with it, a `parsed` row of "n1" and null counts 2 + 0 = 2.
    const rowSize = columns.map((column) => `COALESCE(LENGTH(CAST(${column} AS TEXT)), 0)`).join(" + ");
    const totals = this.#database.get<{ rowCount: number; approximateBytes: number }>(
      `SELECT COUNT(*) AS rowCount, COALESCE(SUM(${rowSize}), 0) AS approximateBytes FROM ${tableName}`,
    )!;
    // Of rows equally large, the one with the lower rowid comes first.
    const largestRows =
      limit > 0 && totals.rowCount > 0
        ? this.#database.all<{ rowId: number; approximateBytes: number }>(
            `SELECT rowid AS rowId, ${rowSize} AS approximateBytes FROM ${tableName}
             ORDER BY approximateBytes DESC, rowid LIMIT ?`,
            limit,
          )
        : [];
    return { tableName, ...totals, largestRows };
  }
}
