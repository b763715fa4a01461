import type Database from "better-sqlite3";
import type { Compilable, CompiledQuery, Kysely } from "kysely";
import { takePage } from "../../libs/pages.ts";
import { nameFaultyFile } from "./file-fault.ts";
import { type AnyTables, getQueryComposer } from "./query-composer.ts";

type ComposedQuery<Row> = Compilable<Row> | CompiledQuery<Row>;

const MAX_KEPT_STATEMENTS = 200;

/**
 * Runs queries on one open database, at once and in order. A query is fixed SQL with its parameters, or one that
 * `compose` put together: `connection.all(connection.compose.selectFrom("users").selectAll())`.
 */
export class QueryConnection<Tables = AnyTables> {
  readonly raw: Database.Database;
  readonly #statements = new Map<string, Database.Statement>();

  constructor(raw: Database.Database) {
    this.raw = raw;
  }

  get compose(): Kysely<Tables> {
    return getQueryComposer();
  }

  all<Row>(query: ComposedQuery<Row>): Row[];
  all<Row = Record<string, unknown>>(sql: string, ...parameters: unknown[]): Row[];
  all(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): unknown[] {
    if (typeof query !== "string") return this.all(...compiled(query));
    try {
      return this.#prepare(query).all(...parameters);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }

  /** The only column of what the query finds: of many rows, this takes far less memory. */
  values<Value>({ sql, parameters }: CompiledQuery): Value[] {
    try {
      return this.raw
        .prepare<unknown[], Value>(sql)
        .pluck()
        .all(...parameters);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }

  /** For blocks and whatever else can be large: the first page of what the query finds. */
  page<Row extends object>(sql: string, ...parameters: unknown[]): Row[] {
    try {
      return takePage(this.#prepare(sql).iterate(...parameters) as Iterable<Row>);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }

  get<Row>(query: ComposedQuery<Row>): Row | undefined;
  get<Row = Record<string, unknown>>(sql: string, ...parameters: unknown[]): Row | undefined;
  get(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): unknown {
    if (typeof query !== "string") return this.get(...compiled(query));
    try {
      return this.#prepare(query).get(...parameters);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }

  run(query: string | ComposedQuery<unknown>, ...parameters: unknown[]): Database.RunResult {
    if (typeof query !== "string") return this.run(...compiled(query));
    try {
      return this.#prepare(query).run(...parameters);
    } catch (error) {
      throw nameFaultyFile(error, this.raw.name);
    }
  }

  /** All of the work's changes are kept, or none of them. The work must not wait for anything. */
  transaction<Result>(work: () => Result): Result {
    // A transaction that starts by reading fails at once when somebody else writes before its first change.
    return this.raw.transaction(work).immediate();
  }

  // Preparing a statement takes longer than reading a row with it.
  #prepare(sql: string): Database.Statement {
    const known = this.#statements.get(sql);
    if (known) return known;
    if (this.#statements.size >= MAX_KEPT_STATEMENTS) this.#statements.clear();
    const statement = this.raw.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}

function compiled(query: ComposedQuery<unknown>): [sql: string, ...parameters: readonly unknown[]] {
  const { sql, parameters } = "compile" in query ? query.compile() : query;
  return [sql, ...parameters];
}
