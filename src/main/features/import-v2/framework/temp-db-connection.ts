import type Database from "better-sqlite3";
import { openTempSqliteFile } from "../../../database/connection/temp-sqlite-file.ts";
import { redactSqlParams } from "../../../libs/diagnostic-redaction.ts";
import { takePage } from "../../../libs/pages.ts";
import { NEW_STATE_INDEXES, TEMP_DB_SCHEMA } from "./temp-db-schema.ts";

export interface TempDatabaseOptions {
  readonly importId: string;
  readonly dbPath: string;
  /** Prints each statement, never its values. */
  readonly debug?: boolean;
}

export interface TempDbStatement {
  readonly sql: string;
  readonly args?: readonly unknown[];
}

export interface TempDbResult<Row = Record<string, unknown>> {
  rows: Row[];
  /** 0 for a statement that returns rows, as is `lastInsertRowid`. */
  changes: number;
  lastInsertRowid: number | bigint;
}

interface PreparedStatement {
  readonly statement: Database.Statement;
  /** The table that it writes; "*" when it may be any. */
  readonly writes: string | undefined;
}

const MAX_KEPT_STATEMENTS = 200;
/** For looking blocks up. While they are only added, filling it takes longer than it saves. */
const LOOKUP_CACHE_KIB = 64 * 1024;
/** Blocks are long: with the usual pages, writing them takes a third longer. */
const PAGE_BYTES = 16 * 1024;
const WRITTEN_TABLE =
  /\b(?:insert(?:\s+or\s+\w+)?\s+into|replace\s+into|update(?:\s+or\s+\w+)?|delete\s+from|create\s+temp\s+table(?:\s+if\s+not\s+exists)?)\s+["`[]?(\w+)/i;

/**
 * The connection to an import's temporary database. Statements are prepared once for each SQL text, so put values into
 * the arguments; `all`, `get` and `run` are the short way for millions of calls.
 */
export class TempDbConnection {
  readonly importId: string;
  readonly dbPath: string;
  readonly #debug: boolean;
  readonly #statements = new Map<string, PreparedStatement>();
  #raw: Database.Database | undefined;
  #newStateIndexed = false;

  constructor({ importId, dbPath, debug = false }: TempDatabaseOptions) {
    this.importId = importId;
    this.dbPath = dbPath;
    this.#debug = debug;
  }

  async initialize(): Promise<void> {
    if (this.#raw) return;
    const raw = openTempSqliteFile(this.dbPath);
    try {
      raw.pragma(`page_size = ${PAGE_BYTES}`);
      // A file that a killed process leaves behind is never read again, so undoing a batch may be up to this process.
      raw.pragma("journal_mode = MEMORY");
      raw.exec(TEMP_DB_SCHEMA);
    } catch (error) {
      raw.close();
      throw error;
    }
    this.#raw = raw;
  }

  /** The file stays. */
  async close(): Promise<void> {
    this.#raw?.close();
    this.#raw = undefined;
    this.#newStateIndexed = false;
    this.#statements.clear();
  }

  async execute<Row = Record<string, unknown>>(
    sql: string,
    args?: readonly unknown[],
  ): Promise<TempDbResult<Row>> {
    return this.executeSync(sql, args);
  }

  executeSync<Row = Record<string, unknown>>(sql: string, args: readonly unknown[] = []): TempDbResult<Row> {
    if (this.#prepare(sql).statement.reader) {
      return { rows: this.all(sql, ...args), changes: 0, lastInsertRowid: 0 };
    }
    const { changes, lastInsertRowid } = this.run(sql, ...args);
    return { rows: [], changes, lastInsertRowid };
  }

  /** Runs all statements, in order, or none of them. */
  async batch(statements: readonly TempDbStatement[]): Promise<TempDbResult[]> {
    return this.transactionSync(() => statements.map(({ sql, args }) => this.executeSync(sql, args)));
  }

  all<Row = Record<string, unknown>>(sql: string, ...args: readonly unknown[]): Row[] {
    const prepared = this.#prepare(sql);
    this.#report(sql, args);
    if (prepared.writes) this.tableWritten(prepared.writes);
    return prepared.statement.all(...args) as Row[];
  }

  /** For blocks and whatever else can be large: the first page of what the query finds. */
  page<Row extends object>(sql: string, ...args: readonly unknown[]): Row[] {
    this.#report(sql, args);
    return takePage(this.#prepare(sql).statement.iterate(...args) as Iterable<Row>);
  }

  get<Row = Record<string, unknown>>(sql: string, ...args: readonly unknown[]): Row | undefined {
    const prepared = this.#prepare(sql);
    this.#report(sql, args);
    if (prepared.writes) this.tableWritten(prepared.writes);
    return prepared.statement.get(...args) as Row | undefined;
  }

  run(sql: string, ...args: readonly unknown[]): Database.RunResult {
    const prepared = this.#prepare(sql);
    this.#report(sql, args);
    const result = prepared.statement.run(...args);
    if (prepared.writes && (result.changes > 0 || prepared.writes === "*"))
      this.tableWritten(prepared.writes);
    return result;
  }

  /** Lets statements call it under this name. The same texts must always give the same; without one there is nothing. */
  defineFunction(name: string, compute: (...texts: string[]) => string | null): void {
    this.#open().function(name, { deterministic: true, varargs: true }, (...values) =>
      values.includes(null) ? null : compute(...values.map(String)),
    );
  }

  /** All of the work's changes are kept, or none of them. The work must not wait for anything. */
  transactionSync<Result>(work: () => Result): Result {
    return this.#open().transaction(work)();
  }

  /** Told of every table that may have changed; "*" stands for all. */
  protected tableWritten(_table: string): void {}

  #prepare(sql: string): PreparedStatement {
    const raw = this.#open();
    const known = this.#statements.get(sql);
    if (known) return known;
    if (this.#statements.size >= MAX_KEPT_STATEMENTS) this.#statements.clear();
    if (gainsFromNewStateIndexes(sql)) this.#indexNewState(raw);
    const statement = raw.prepare(sql);
    const writes = statement.readonly ? undefined : (WRITTEN_TABLE.exec(sql)?.[1] ?? "*");
    const prepared = { statement, writes };
    this.#statements.set(sql, prepared);
    return prepared;
  }

  #indexNewState(raw: Database.Database): void {
    if (this.#newStateIndexed) return;
    raw.exec(NEW_STATE_INDEXES);
    raw.pragma(`cache_size = -${LOOKUP_CACHE_KIB}`);
    // A transaction that fails takes the indexes with it.
    this.#newStateIndexed = !raw.inTransaction;
  }

  #open(): Database.Database {
    if (!this.#raw) throw new Error("Temp database not initialized");
    return this.#raw;
  }

  #report(sql: string, args: readonly unknown[]): void {
    if (this.#debug) console.debug(`[TempDb:${this.importId}] ${sql}`, redactSqlParams(args));
  }
}

/** Whether a statement looks blocks up, or copies them into a table that wants them sorted. */
function gainsFromNewStateIndexes(sql: string): boolean {
  return /\bnew_state\b/.test(sql) && /\b(where|join|group)\b|\binsert\b.*\bselect\b/is.test(sql);
}
