import type Database from "better-sqlite3";

interface TableSnapshot {
  readonly kind: string;
  readonly columns: Readonly<Record<string, string>>;
  readonly constraints: readonly string[];
}

export interface SchemaSnapshot {
  readonly tables: Readonly<Record<string, TableSnapshot>>;
  readonly indexes: Readonly<Record<string, string>>;
  readonly triggers: Readonly<Record<string, string>>;
  readonly views: Readonly<Record<string, string>>;
}

/** Describes a database's structure so that two files with equal snapshots behave alike. Order has no meaning. */
export function schemaSnapshot(database: Database.Database): SchemaSnapshot {
  const tables = database
    .prepare<[], { name: string; type: string; wr: number; strict: number; sql: string }>(
      `SELECT list.name, list.type, list.wr, list.strict, master.sql
       FROM pragma_table_list AS list JOIN sqlite_master AS master USING (name)
       WHERE list.schema = 'main' AND list.type IN ('table', 'virtual') AND list.name NOT LIKE 'sqlite%'`,
    )
    .all();
  return {
    tables: Object.fromEntries(
      tables.map(({ name, type, wr, strict, sql }) => [
        name,
        {
          kind: [type === "virtual" ? tidy(sql) : type, wr && "without rowid", strict && "strict"]
            .filter(Boolean)
            .join(", "),
          columns: columnsOf(database, name),
          constraints: [...keysOf(database, name), ...checksIn(sql)].sort(),
        },
      ]),
    ),
    indexes: statementsOf(database, "index"),
    triggers: statementsOf(database, "trigger"),
    views: statementsOf(database, "view"),
  };
}

function columnsOf(database: Database.Database, table: string): Record<string, string> {
  const columns = database
    .prepare<[string], { name: string; declaration: string }>(
      `SELECT name, upper(type) || iif("notnull", ' NOT NULL', '') || ifnull(' DEFAULT ' || dflt_value, '')
         || iif(pk, ' KEY ' || pk, '') || iif(hidden, ' HIDDEN ' || hidden, '') AS declaration
       FROM pragma_table_xinfo(?)`,
    )
    .all(table);
  return Object.fromEntries(columns.map(({ name, declaration }) => [name, declaration]));
}

function keysOf(database: Database.Database, table: string): string[] {
  return database
    .prepare<[string, string], string>(
      `SELECT 'FOREIGN KEY (' || group_concat("from", ', ' ORDER BY seq) || ') REFERENCES ' || "table" || '('
         || group_concat(ifnull("to", ''), ', ' ORDER BY seq) || ') DELETE ' || on_delete || ' UPDATE ' || on_update
       FROM pragma_foreign_key_list(?) GROUP BY id
       UNION ALL
       SELECT 'UNIQUE (' || (SELECT group_concat(name, ', ' ORDER BY seqno) FROM pragma_index_info(list.name)) || ')'
       FROM pragma_index_list(?) AS list WHERE origin = 'u'`,
    )
    .pluck()
    .all(table, table);
}

function checksIn(tableSql: string): string[] {
  const checks = [...tableSql.matchAll(/\bCHECK\s*\(/gi)].map(({ index }) => {
    let depth = 0;
    let end = tableSql.indexOf("(", index);
    do {
      if (tableSql[end] === "(") depth += 1;
      if (tableSql[end] === ")") depth -= 1;
      end += 1;
    } while (depth > 0 && end < tableSql.length);
    return tidy(tableSql.slice(index, end));
  });
  return /\bAUTOINCREMENT\b/i.test(tableSql) ? [...checks, "AUTOINCREMENT"] : checks;
}

function statementsOf(database: Database.Database, type: string): Record<string, string> {
  const statements = database
    .prepare<[string], { name: string; sql: string }>(
      "SELECT name, sql FROM sqlite_master WHERE type = ? AND sql IS NOT NULL",
    )
    .all(type);
  return Object.fromEntries(statements.map(({ name, sql }) => [name, tidy(sql)]));
}

function tidy(sql: string): string {
  return sql
    .replace(/["`]/g, "")
    .replace(/\s+/g, " ")
    .replace(/ ?([(),]) ?/g, "$1")
    .trim();
}
