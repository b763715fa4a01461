import type Database from "better-sqlite3";
import type { QueryConnection } from "../connection/query-connection.ts";
import { runWorkerStatement, type WorkerQueryResult } from "./run-worker-statement.ts";
import type { WorkerDbInstrumentation } from "./worker-db-instrumentation.ts";

/** What a transaction's function works with. Each distinct SQL text is compiled once per transaction. */
export class WorkerDbTransaction {
  readonly db: QueryConnection;
  readonly #operation: "transaction" | "transactionSync";
  readonly #instrumentation: WorkerDbInstrumentation | undefined;
  readonly #statementCache = new Map<string, Database.Statement>();
  #ended = false;

  constructor(
    db: QueryConnection,
    operation: "transaction" | "transactionSync",
    instrumentation?: WorkerDbInstrumentation,
  ) {
    this.db = db;
    this.#operation = operation;
    this.#instrumentation = instrumentation;
  }

  execute(sql: string, args?: readonly unknown[]): WorkerQueryResult {
    if (this.#ended) throw new Error("The transaction has ended");
    return runWorkerStatement({ sql, args }, this.#prepare, this.#operation, this.#instrumentation);
  }

  /** Whoever kept the transaction can't write past its end. */
  end(): void {
    this.#ended = true;
  }

  readonly #prepare = (sql: string): Database.Statement => {
    const known = this.#statementCache.get(sql);
    if (known) return known;
    const statement = this.db.raw.prepare(sql);
    this.#statementCache.set(sql, statement);
    return statement;
  };
}
