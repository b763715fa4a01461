export const BLOCK_FULL_TEXT_TRIGGERS = ["block_ai", "block_ad", "block_au"] as const;

export const DROP_BLOCK_FULL_TEXT: readonly string[] = [
  ...BLOCK_FULL_TEXT_TRIGGERS.map((trigger) => `DROP TRIGGER IF EXISTS ${trigger}`),
  "DROP TABLE IF EXISTS fts_block",
];

/** How texts are cut up for the index: it finds any three characters or more. */
export const BLOCK_TOKENIZER = "trigram case_sensitive 0 remove_diacritics 0";

/** Fills the index anew from the rows of `block`. */
export const REBUILD_BLOCK_FULL_TEXT = "INSERT INTO fts_block(fts_block) VALUES('rebuild')";

/** The index of these columns of `block`, which stores none of their text, and the triggers that keep it true. */
export function blockFullTextStatements(columns: readonly string[]): readonly string[] {
  const list = columns.join(", ");
  const valuesOf = (row: "old" | "new") => ["_id", ...columns].map((column) => `${row}.${column}`).join(", ");
  const add = `INSERT INTO fts_block(rowid, ${list}) VALUES (${valuesOf("new")});`;
  const remove = `INSERT INTO fts_block(fts_block, rowid, ${list}) VALUES ('delete', ${valuesOf("old")});`;
  return [
    `CREATE VIRTUAL TABLE fts_block USING fts5(${list}, content='block', content_rowid='_id',
      tokenize='${BLOCK_TOKENIZER}')`,
    `CREATE TRIGGER block_ai AFTER INSERT ON block BEGIN ${add} END`,
    `CREATE TRIGGER block_ad AFTER DELETE ON block BEGIN ${remove} END`,
    // Other columns change often, and indexing a text anew for them would be the larger part of the work.
    `CREATE TRIGGER block_au AFTER UPDATE OF _id, ${list} ON block BEGIN ${remove} ${add} END`,
  ];
}
