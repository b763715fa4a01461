/*
 * Builds the older form of the full-text index over blocks, an FTS5 table that takes its text from
 * `block` and is kept in step by three triggers. rebuildEarlyFullText drops what is there, creates
 * table and triggers, then fills the index.
 */
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { hasColumn } from "../../../migration/table-changes.ts";
import { BLOCK_TOKENIZER, REBUILD_BLOCK_FULL_TEXT } from "../../schema/block-full-text.ts";
import { dropBlockFullText } from "../../schema/drop-block-full-text.ts";

/** The index as it was before it knew of markup, over these columns of `block`. */
export function earlyFullTextStatements(columns: readonly string[]): readonly string[] {
  const list = columns.join(", ");
  // For the columns ["content"], "old" gives `old._id, old.content`; the id comes first to match
  // `rowid`.
  const valuesOf = (row: "old" | "new") => ["_id", ...columns].map((column) => `${row}.${column}`).join(", ");
  const add = `INSERT INTO fts_block(rowid, ${list}) VALUES (${valuesOf("new")});`;
  // An index with external content needs the former values to find the words it must remove, hence
  // `old`.
  const remove = `INSERT INTO fts_block(fts_block, rowid, ${list}) VALUES ('delete', ${valuesOf("old")});`;
  return [
    `CREATE VIRTUAL TABLE fts_block USING fts5(${list}, content='block', content_rowid='_id',
      tokenize='${BLOCK_TOKENIZER}')`,
    `CREATE TRIGGER block_ai AFTER INSERT ON block BEGIN ${add} END`,
    `CREATE TRIGGER block_ad AFTER DELETE ON block BEGIN ${remove} END`,
    `CREATE TRIGGER block_au AFTER UPDATE OF _id, ${list} ON block BEGIN ${remove} ${add} END`,
  ];
}

export function rebuildEarlyFullText(connection: QueryConnection, columns = columnsOf(connection)): void {
  dropBlockFullText(connection);
  for (const statement of earlyFullTextStatements(columns)) connection.run(statement);
  // The triggers see only later changes, so blocks already stored must be indexed here.
  connection.run(REBUILD_BLOCK_FULL_TEXT);
}

/**
 * Version 10 adds `property_text`; before that, an index naming it would fail.
 */
const columnsOf = (connection: QueryConnection): readonly string[] =>
  hasColumn(connection, "block", "property_text") ? ["content", "property_text"] : ["content"];
