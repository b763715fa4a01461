/*
 * Opens one SQLite connection and runs statements on it, singly or in transactions. Single
 * statements go through the retry helpers, while batches and transactions pass through
 * `#inTransaction` and `#lockAndDo`, which add reports and lock notices. `connect` has to come
 * first, and after `close` the client can be connected again. Whether `#db` is set is the only
 * record of that state.
 */
import Database from "better-sqlite3";
import type { RetryOptions } from "../../core/retry/retry-policy.ts";
import { withSqliteRetry, withSqliteRetrySync } from "../../core/retry/sqlite-busy-retry.ts";
import { redactSqlParams } from "../../libs/diagnostic-redaction.ts";
import { QueryConnection } from "../connection/query-connection.ts";
import { setUpConnection } from "../connection/set-up-connection.ts";
import { runWorkerStatement, type WorkerQueryResult, type WorkerStatement } from "./run-worker-statement.ts";
import {
  type StatementOperation,
  startTimeSpan,
  type TransactionOperation,
  type WorkerDbInstrumentation,
} from "./worker-db-instrumentation.ts";
import { WorkerDbTransaction } from "./worker-db-transaction.ts";

export interface WorkerDbClientConfig {
  readonly dbPath: string;
  /** Prints each statement, never its values. */
  readonly debug?: boolean;
  readonly busyTimeoutMs?: number;
  readonly retryOptions?: Partial<RetryOptions>;
  readonly instrumentation?: WorkerDbInstrumentation;
  /** Told when nobody else can write to the database, and when they can again. */
  readonly onWriting?: ((isWriting: boolean) => void) | undefined;
}

const DEFAULT_BUSY_TIMEOUT_MS = 30_000;
const LOGGED_SQL_CHARS = 120;

/**
 * A worker thread's own connection to a database file. Statements load all their rows: for a large table page by
 * row id, or iterate over a statement of `raw`.
 */
export class WorkerDbClient {
  readonly #config: WorkerDbClientConfig;
  #db: QueryConnection | undefined;

  constructor(config: WorkerDbClientConfig) {
    this.#config = config;
  }

  get db(): QueryConnection {
    if (!this.#db) throw new Error("Client not connected. Call connect() first.");
    return this.#db;
  }

  get raw(): Database.Database {
    return this.db.raw;
  }

  async connect(): Promise<void> {
    if (this.#db) throw new Error("Client already connected");
    const { dbPath, busyTimeoutMs = DEFAULT_BUSY_TIMEOUT_MS } = this.#config;
    // The timeout is given here already, so that the set-up statements wait for locks as well.
    const connection = new Database(dbPath, { timeout: busyTimeoutMs });
    // Set before the set-up is complete because `execute` below needs it.
    this.#db = new QueryConnection(connection);
    try {
      setUpConnection(connection, busyTimeoutMs);
      await this.execute("SELECT 1");
    } catch (error) {
      // Clears `#db` too, so a failed attempt can be followed by another `connect`.
      await this.close();
      throw error;
    }
  }

  async execute(sql: string, args?: readonly unknown[]): Promise<WorkerQueryResult> {
    // Outside the retried function, so a missing connection fails at once and nothing is printed.
    this.#connected();
    if (this.#config.debug) console.debug("[WorkerDbClient] Execute:", sql, redactSqlParams(args));
    // Each attempt goes through `#run` again: it compiles the statement anew and sends its own
    // report.
    return withSqliteRetry(
      async () => this.#run({ sql, args }, "execute"),
      this.#config.retryOptions,
      logContext("WorkerDbClient.execute", sql),
    );
  }

  executeSync(sql: string, args?: readonly unknown[]): WorkerQueryResult {
    this.#connected();
    if (this.#config.debug) console.debug("[WorkerDbClient] ExecuteSync:", sql, redactSqlParams(args));
    return withSqliteRetrySync(
      () => this.#run({ sql, args }, "executeSync"),
      this.#config.retryOptions,
      logContext("WorkerDbClient.executeSync", sql),
    );
  }

  /** Runs all statements or none of them. */
  async batch(statements: readonly WorkerStatement[]): Promise<WorkerQueryResult[]> {
    // The statements run in the given order. The first that throws ends the batch, and no retry
    // helper is involved here.
    return this.#inTransaction("batch", () => statements.map((statement) => this.#run(statement, "batch")));
  }

  /**
   * Asynchronous only for its callers: `work` itself runs in one go while the lock is held.
   */
  async transaction<Result>(work: (transaction: WorkerDbTransaction) => Result): Promise<Result> {
    return this.#transact("transaction", (transaction) => {
      const result = work(transaction);
      if (result instanceof Promise) {
        // It goes on without its transaction, so its own outcome means nothing any more.
        result.catch(() => {});
        // Thrown while the transaction is still open, so that what `work` wrote before its first
        // `await` is rolled back.
        throw new Error(
          "Transaction function must use synchronous operations. Use executeSync() instead of async execute().",
        );
      }
      return result;
    });
  }

  transactionSync<Result>(work: (transaction: WorkerDbTransaction) => Result): Result {
    return this.#transact("transactionSync", work);
  }

  async close(): Promise<void> {
    const db = this.#db;
    // Cleared before closing, so the client counts as unconnected even if closing throws, and a
    // second call does nothing.
    this.#db = undefined;
    db?.raw.close();
  }

  #transact<Result>(
    operation: "transaction" | "transactionSync",
    work: (transaction: WorkerDbTransaction) => Result,
  ): Result {
    const transaction = new WorkerDbTransaction(this.#connected(), operation, this.#config.instrumentation);
    try {
      return this.#inTransaction(operation, () => work(transaction));
    } finally {
      // Comes after the commit or rollback, and also when `work` fails. Each call gets its own
      // transaction object.
      transaction.end();
    }
  }

  #inTransaction<Result>(operation: TransactionOperation, work: () => Result): Result {
    const { instrumentation } = this.#config;
    if (!instrumentation?.onTransactionSpan) return this.#lockAndDo(work);
    // Started before the lock is asked for and read after the commit or rollback, so the span
    // includes waiting for other writers.
    const endTimeSpan = startTimeSpan(instrumentation);
    try {
      return this.#lockAndDo(work);
    } finally {
      instrumentation.onTransactionSpan({ operation, ...endTimeSpan() });
    }
  }

  #lockAndDo<Result>(work: () => Result): Result {
    const db = this.#connected();
    const { onWriting } = this.#config;
    if (!onWriting) return db.transaction(work);
    try {
      return db.transaction(() => {
        // Within the transaction, so it is told only once the lock is held.
        onWriting(true);
        return work();
      });
    } finally {
      // After the commit or rollback, when others can write again. It also comes when the
      // transaction couldn't begin, so a listener must accept false without a true before it.
      onWriting(false);
    }
  }

  #run(statement: WorkerStatement, operation: StatementOperation): WorkerQueryResult {
    const { raw } = this.#connected();
    // Compiles the text on each call; nothing is kept between calls.
    return runWorkerStatement(statement, (sql) => raw.prepare(sql), operation, this.#config.instrumentation);
  }

  #connected(): QueryConnection {
    if (!this.#db) throw new Error("Client not connected");
    return this.#db;
  }
}

function logContext(op: string, sql: string): { op: string; sqlPreview: string } {
  // Carries the beginning of the SQL text but no arguments.
  return { op, sqlPreview: sql.slice(0, LOGGED_SQL_CHARS) };
}
