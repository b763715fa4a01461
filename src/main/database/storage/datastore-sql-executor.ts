import type Database from "better-sqlite3";
import type { QueryConnection } from "../connection/query-connection.ts";

export interface SqlResult {
  readonly rows: readonly Readonly<Record<string, unknown>>[];
  /** 0 for a statement that answers rows. */
  readonly lastInsertRowid: number;
}

/** Lets the writers of the event log work on a connection of this thread. */
export interface SqlExecutor {
  execute(sql: string, params?: readonly unknown[]): Promise<SqlResult>;
}

export function createQueryBuilderSqlExecutor({ raw }: QueryConnection): SqlExecutor {
  return createRawSqlExecutor(raw);
}

export function createRawSqlExecutor(database: Database.Database): SqlExecutor {
  return {
    async execute(sql, params = []) {
      const statement = database.prepare<unknown[], Record<string, unknown>>(sql);
      if (statement.reader) return { rows: statement.all(...params), lastInsertRowid: 0 };
      return { rows: [], lastInsertRowid: Number(statement.run(...params).lastInsertRowid) };
    },
  };
}
