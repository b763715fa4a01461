import type Database from "better-sqlite3";
import {
  type Compilable,
  type CompiledQuery,
  DummyDriver,
  Kysely,
  SqliteAdapter,
  SqliteIntrospector,
  SqliteQueryCompiler,
} from "kysely";
import { nameFaultyFile } from "./file-fault.ts";

// biome-ignore lint/suspicious/noExplicitAny: without declared tables a query may name any of them.
export type AnyTables = any;

class ComposingDriver extends DummyDriver {
  override async acquireConnection(): Promise<never> {
    throw new Error("Pass the composed query to all, get or run of its connection.");
  }
}

const composer = new Kysely<AnyTables>({
  dialect: {
    createAdapter: () => new SqliteAdapter(),
    createDriver: () => new ComposingDriver(),
    createIntrospector: (database) => new SqliteIntrospector(database),
    createQueryCompiler: () => new SqliteQueryCompiler(),
  },
});

type ComposedQuery<Row> = Compilable<Row> | CompiledQuery<Row>;

/**
 * Runs queries on one open database, at once and in order. A query is fixed SQL with its parameters, or one that
 * `compose` put together: `connection.all(connection.compose.selectFrom("users").selectAll())`.
 */
export class QueryConnection<Tables = AnyTables> {
  readonly raw: Database.Database;
  readonly compose: Kysely<Tables> = composer;

  constructor(raw: Database.Database) {
    this.raw = raw;
  }

  all<Row>(query: ComposedQuery<Row>): Row[];
  all<Row = Record<string, unknown>>(sql: string, ...parameters: unknown[]): Row[];
  all(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): unknown[] {
    return this.#execute(query, parameters, (statement, values) => statement.all(...values));
  }

  get<Row>(query: ComposedQuery<Row>): Row | undefined;
  get<Row = Record<string, unknown>>(sql: string, ...parameters: unknown[]): Row | undefined;
  get(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): unknown {
    return this.#execute(query, parameters, (statement, values) => statement.get(...values));
  }

  run(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): Database.RunResult {
    return this.#execute(query, parameters, (statement, values) => statement.run(...values));
  }

  /** All of the work's changes are kept, or none of them. The work must not wait for anything. */
  transaction<Result>(work: () => Result): Result {
    // A transaction that starts by reading fails at once when somebody else writes before its first change.
    return this.raw.transaction(work).immediate();
  }

  #execute<Result>(
    query: string | ComposedQuery<unknown>,
    parameters: unknown[],
    execute: (statement: Database.Statement, values: readonly unknown[]) => Result,
  ): Result {
    const { sql, values } = compiled(query, parameters);
    try {
      return execute(this.raw.prepare(sql), values);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }
}

function compiled(query: string | ComposedQuery<unknown>, parameters: unknown[]) {
  if (typeof query === "string") return { sql: query, values: parameters };
  const { sql, parameters: values } = "compile" in query ? query.compile() : query;
  return { sql, values };
}
