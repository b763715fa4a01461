import Database from "better-sqlite3";

export interface SalvagedTable {
  readonly table: string;
  /** A column that tells the rows apart, and an index on it. */
  readonly key: string;
  readonly index: string;
}

export interface SalvagedRows<Row> {
  readonly rows: readonly Row[];
  /** Of rows that can't be read any more. */
  readonly lostKeys: readonly string[];
  /** Whether there may have been others, of which not even the keys could be read. */
  readonly mayHaveMore: boolean;
}

/** Reads each row that can still be read of a small table in a damaged file. */
export function salvageRows<Row>(damagedPath: string, salvaged: SalvagedTable): SalvagedRows<Row> {
  let source: Database.Database;
  try {
    source = new Database(damagedPath, { readonly: true });
  } catch {
    return { rows: [], lostKeys: [], mayHaveMore: true };
  }
  try {
    return readRows(source, salvaged);
  } finally {
    source.close();
  }
}

function readRows<Row>(source: Database.Database, { table, key, index }: SalvagedTable): SalvagedRows<Row> {
  // Damage is either in the index or in the table, and hides from one of the two ways what the other still finds.
  const byIndex = `FROM ${table} INDEXED BY ${index}`;
  const byTable = `FROM ${table} NOT INDEXED`;
  const lists = [
    listKeys(source, `SELECT ${key} ${byIndex} ORDER BY ${key}`),
    listKeys(source, `SELECT ${key} ${byTable}`),
  ];
  const keys = [...new Set(lists.flatMap((list) => list.keys))];
  const queries = [byIndex, byTable].map((from) => `SELECT * ${from} WHERE ${key} = ?`);
  const found = keys.map((id) => ({ id, row: findRow<Row>(source, queries, id) }));
  return {
    rows: found.flatMap(({ row }) => row ?? []),
    lostKeys: found.filter(({ row }) => !row).map(({ id }) => id),
    mayHaveMore: lists.every(({ isComplete }) => !isComplete),
  };
}

function listKeys(source: Database.Database, sql: string): { keys: string[]; isComplete: boolean } {
  const keys: string[] = [];
  try {
    for (const key of source.prepare<[], string>(sql).pluck().iterate()) keys.push(key);
    return { keys, isComplete: true };
  } catch {
    return { keys, isComplete: false };
  }
}

function findRow<Row>(source: Database.Database, queries: readonly string[], key: string): Row | undefined {
  for (const sql of queries) {
    try {
      const row = source.prepare<[string], Row>(sql).get(key);
      if (row) return row;
    } catch {
      // The next way may still lead there.
    }
  }
  return undefined;
}
