import Database from "better-sqlite3";
import { setUpConnection } from "../../src/main/database/connection/set-up-connection.ts";
import { createFilledVault } from "./million-blocks.ts";

const PAGE_ROWS = 500;

/** What an import leaves in the vault, each table with the column that names the block. */
const TABLES = {
  block: "_id",
  annotation_block_index: "block",
  annotation_mark_index: "block",
  block_dates: "block",
} as const;
const LOOKUP_TABLES = [
  "datasource",
  "datastore",
  "annotation_block_types",
  "annotation_mark_types",
  "block_date_types",
];

/**
 * Inserts the rows of a vault into an empty one beside it, by a bare loop, and answers the milliseconds that this takes.
 * The reading of the rows does not count.
 */
export function insertBare(vaultPath: string): number {
  const path = `${vaultPath}.bare`;
  createFilledVault(path, 0);
  const source = new Database(vaultPath);
  const bare = new Database(path);
  setUpConnection(bare);
  bare.prepare("ATTACH ? AS source").run(vaultPath);
  for (const table of LOOKUP_TABLES)
    bare.exec(`INSERT OR IGNORE INTO ${table} SELECT * FROM source.${table}`);
  bare.exec("DETACH source");
  let lastBlock = bare.prepare<[], number>("SELECT max(_id) FROM block").pluck().get()!;
  const tables = Object.entries(TABLES).map(([table, blockColumn]) => {
    const columns = source.pragma(`table_info(${table})`) as unknown[];
    const insert = `INSERT INTO ${table} VALUES (${columns.map(() => "?").join(", ")})`;
    const select = `SELECT * FROM ${table} WHERE ${blockColumn} > ? AND ${blockColumn} <= ? ORDER BY ${blockColumn}`;
    return { insert: bare.prepare(insert), select: source.prepare<number[], unknown[]>(select).raw() };
  });
  const insertAll = bare.transaction((pages: readonly (readonly unknown[][])[]) => {
    for (const [index, rows] of pages.entries()) {
      const { insert } = tables[index]!;
      for (const row of rows) insert.run(...row);
    }
  });
  const newest = source.prepare<[], number>("SELECT max(_id) FROM block").pluck().get()!;
  let ms = 0;
  for (; lastBlock < newest; lastBlock += PAGE_ROWS) {
    const pages = tables.map(({ select }) => select.all(lastBlock, lastBlock + PAGE_ROWS));
    const startedAt = performance.now();
    insertAll(pages);
    ms += performance.now() - startedAt;
  }
  source.close();
  bare.close();
  return ms;
}
