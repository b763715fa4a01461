/*
 * Turns the rows of one query on the writer's temporary database into items. Subclasses supply the
 * query and the conversion of a row; counting and reading both build on these. The connection is
 * fetched from the writer at each call, so a database newly set on the writer is used from then
 * on.
 */
import type Database from "better-sqlite3";
import type { TempDbWriterBase } from "./temp-db-writer-base.ts";

/** Reads a temporary database back, as long as its writer has it open. */
export class TempDbGeneratorBase<Row, Item> {
  readonly tempDbWriter: TempDbWriterBase<Item>;

  constructor(tempDbWriter: TempDbWriterBase<Item>) {
    this.tempDbWriter = tempDbWriter;
  }

  getDbQuery(): string {
    throw notImplemented("getDbQuery");
  }

  dbRawToOutputCallback(_row: Row): Item {
    throw notImplemented("dbRawToOutputCallback");
  }

  getCountQuery(): string {
    // The query becomes a subselect, so an overridden `getDbQuery` must not end in a semicolon.
    return `SELECT COUNT(*) FROM (${this.getDbQuery()})`;
  }

  getCount(): number {
    return this.tempDbWriter.database.prepare<[], number>(this.getCountQuery()).pluck().get() ?? 0;
  }

  /** Holds one row at a time, however many there are. */
  getIterator(): Generator<Item, void, undefined> {
    return this.getDbResultIterator(this.getDbPreparedStatement(this.getDbQuery()));
  }

  getArray(): Item[] {
    return [...this.getIterator()];
  }

  *getDbResultIterator(statement: Database.Statement<[], Row>): Generator<Item, void, undefined> {
    // Leaving the loop early also ends `iterate()`, which frees the connection for other
    // statements.
    for (const row of statement.iterate()) yield this.dbRawToOutputCallback(row);
  }

  getDbPreparedStatement(sql: string): Database.Statement<[], Row> {
    return this.tempDbWriter.database.prepare(sql);
  }
}

function notImplemented(method: string): Error {
  return new Error(`TempDbGeneratorBase > ${method} > method not implemented`);
}
