import { randomBytes } from "node:crypto";
import { constants, DatabaseSync } from "node:sqlite";
import { pathToFileURL } from "node:url";
import { READ_COLUMNS, readRow, saysMore, TABLE_ROW } from "../../../../database/vault/readable-content.ts";
import { block } from "../../../../database/vault/schema/content-tables.ts";
import { isSearched } from "../../../../database/vault/schema/unsearched-blocks.ts";
import type { WhereClausePart } from "../generated-sql/where-clause-part.ts";
import type { ScopedQuery } from "./scoped-query.ts";

type ScopedVault = Pick<ScopedQuery, "databasePath" | "scope" | "hiddenDatastoreIds">;

const BUSY_TIMEOUT_MS = 5000;

const READ = "kestrune_read";
const readContent = (row: string) =>
  `iif(${saysMore(row)}, ${READ}(${READ_COLUMNS.map((column) => `${row}.${column}`).join(", ")}), ${row}.content)`;

/** What the vault's own tables and views read while they are read: nothing is in them for the statement itself. */
const INTERNAL_TABLES = [
  "fts_block_data",
  "fts_block_idx",
  "fts_block_config",
  "fts_block_docsize",
  "project",
  "project_scope_rule",
];

/** They would tell of texts that are out of sight: a rank depends on how common a word is everywhere. */
const FORBIDDEN_FUNCTIONS: ReadonlySet<string> = new Set(["snippet", "highlight", "bm25", "load_extension"]);

/** How messages name the attached vault. */
export const SECRET_NAME = /\bvault_[0-9a-f]{32}\./g;

/** Conditions on other tables than `block`, by their first word, and how these belong to a block. */
const RELATED_TABLES: Readonly<Record<string, string>> = {
  datastore: "datastore._id = block.datastore",
  tag_item_block: "tag_item_block.block_id = block._id",
};

/**
 * Opens a vault in which only a part of the blocks seems to exist. Each table that can be read at all is hidden behind a
 * view of its name, since the vault itself is attached under a name that no statement can know.
 */
export function openScopedVault({ databasePath, scope, hiddenDatastoreIds }: ScopedVault): DatabaseSync {
  const database = new DatabaseSync(":memory:", { timeout: BUSY_TIMEOUT_MS });
  const vault = `vault_${randomBytes(16).toString("hex")}`;
  database.prepare(`ATTACH ? AS ${vault}`).run(`${pathToFileURL(databasePath).href}?mode=ro`);
  // Whatever a statement piles up counts as the process's memory, which is watched, and doesn't fill the disk.
  database.exec("PRAGMA temp_store = MEMORY");

  database.function(READ, { deterministic: true, varargs: true }, (...values) => readRow(values));

  const bind = createBinder(database, `${vault}_value`);
  const isVisible = (id: string) =>
    hiddenDatastoreIds.length > 0
      ? [bind({ clause: `${id} NOT IN (${placesFor(hiddenDatastoreIds)})`, params: hiddenDatastoreIds })]
      : [];
  const conditions = [
    ...isVisible("block.datastore"),
    ...scope.map((part) => reachFromBlock(bind(part), vault)),
  ];
  const isBlockVisible = (id: string) =>
    conditions.length > 0
      ? [`(SELECT true FROM ${vault}.block AS block WHERE ${allOf([`block._id = ${id}`, ...conditions])})`]
      : [];
  const isDatastoreVisible = isVisible("datastore._id");
  // With the plus, a condition doesn't decide in which order tables are read.
  const isDatasourceVisible = isDatastoreVisible.map(
    (condition) => `+_id IN (SELECT datasource FROM ${vault}.datastore AS datastore WHERE ${condition})`,
  );

  const views: Readonly<Record<string, string>> = {
    ...Object.fromEntries(
      ["tag", "v_project_scope_datastores", "project_scope_search_blocks"].map((name) => [
        name,
        `SELECT * FROM ${vault}.${name}`,
      ]),
    ),
    block: `SELECT ${selectColumns(vault)} FROM ${vault}.block AS block WHERE ${allOf(conditions)}`,
    fts_block: `SELECT texts.rowid AS rowid, texts.fts_block AS fts_block FROM ${vault}.fts_block AS texts
      WHERE ${allOf([...isBlockVisible("texts.rowid"), isSearched("texts.rowid", `${vault}.block`)])}`,
    datastore: `SELECT * FROM ${vault}.datastore AS datastore WHERE ${allOf(isDatastoreVisible)}`,
    datasource: `SELECT * FROM ${vault}.datasource WHERE ${allOf(isDatasourceVisible)}`,
    tag_item_block: `SELECT * FROM ${vault}.tag_item_block AS tagged
      WHERE ${allOf(isBlockVisible("tagged.block_id"))}`,
    // Last, since their names are reserved until something else than an index is called "fts_block".
    ...Object.fromEntries(INTERNAL_TABLES.map((name) => [name, "SELECT NULL WHERE false"])),
  };
  for (const [name, query] of Object.entries(views)) {
    database.exec(`CREATE TEMP VIEW ${name} AS ${query}`);
  }
  admitOnly(database, new Set([...Object.keys(views), `${vault}_value`]));
  return database;
}

function selectColumns(vault: string): string {
  // What is crossed out in a row of a table, only its cells know.
  const cells = `SELECT group_concat(${readContent("cell")}, char(9) ORDER BY cell.sequence, cell._id)
    FROM ${vault}.block AS cell WHERE cell.container = block._id`;
  const content = `coalesce(iif(instr(block.metadata, '${TABLE_ROW}'), (${cells}), NULL), ${readContent("block")})`;
  return Object.keys(block.columns)
    .map((column) => (column === "content" ? `${content} AS content` : `block.${column}`))
    .join(", ");
}

/** Views have no parameters, so the values of conditions lie in a table. */
function createBinder(database: DatabaseSync, table: string): (part: WhereClausePart) => string {
  database.exec(`CREATE TEMP TABLE ${table} (place INTEGER PRIMARY KEY, value)`);
  const insert = database.prepare(`INSERT INTO ${table} (value) VALUES (?)`);
  return ({ clause, params }) => {
    const places = params.map((value) => insert.run(value).lastInsertRowid);
    return clause.replaceAll("?", () => `(SELECT value FROM temp.${table} WHERE place = ${places.shift()})`);
  };
}

function reachFromBlock(condition: string, vault: string): string {
  const [table = ""] = /^\w+/.exec(condition) ?? [];
  const relation = RELATED_TABLES[table];
  return relation
    ? `EXISTS (SELECT 1 FROM ${vault}.${table} AS ${table} WHERE ${relation} AND (${condition}))`
    : condition;
}

function admitOnly(database: DatabaseSync, readable: ReadonlySet<string>): void {
  const { SQLITE_OK, SQLITE_DENY, SQLITE_SELECT, SQLITE_RECURSIVE, SQLITE_READ } = constants;
  const { SQLITE_FUNCTION, SQLITE_PRAGMA } = constants;
  database.setAuthorizer((action, first, second) => {
    const isAllowed =
      action === SQLITE_SELECT ||
      action === SQLITE_RECURSIVE ||
      (action === SQLITE_READ && readable.has(first ?? "")) ||
      (action === SQLITE_FUNCTION && !FORBIDDEN_FUNCTIONS.has(second?.toLowerCase() ?? "")) ||
      // The full-text index asks whether it has changed.
      (action === SQLITE_PRAGMA && first === "data_version");
    return isAllowed ? SQLITE_OK : SQLITE_DENY;
  });
}

function placesFor(values: readonly unknown[]): string {
  return values.map(() => "?").join(", ");
}

function allOf(conditions: readonly string[]): string {
  return conditions.map((condition) => `(${condition})`).join(" AND ") || "true";
}
