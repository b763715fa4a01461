import { searchedText } from "./searched-text.ts";

export const BLOCK_FULL_TEXT_TRIGGERS = ["block_ai", "block_ad", "block_au"] as const;

/** How texts are cut up for the index: it finds any three characters or more. */
export const BLOCK_TOKENIZER = "trigram case_sensitive 0 remove_diacritics 0";

/** Fills the index anew from the rows of `block`. */
export const REBUILD_BLOCK_FULL_TEXT = "INSERT INTO fts_block(fts_block) VALUES('rebuild')";

const add = `INSERT INTO fts_block(rowid, content, property_text)
  VALUES (new._id, ${searchedText("new")}, new.property_text);`;
const remove = `INSERT INTO fts_block(fts_block, rowid, content, property_text)
  VALUES ('delete', old._id, ${searchedText("old")}, old.property_text);`;

/** The index of what a person reads, which stores none of that text, and the triggers that keep it true. */
export const CREATE_BLOCK_FULL_TEXT: readonly string[] = [
  `CREATE VIEW block_text AS SELECT _id, ${searchedText("block")} AS content, property_text FROM block`,
  `CREATE VIRTUAL TABLE fts_block USING fts5(content, property_text, content='block_text', content_rowid='_id',
    tokenize='${BLOCK_TOKENIZER}')`,
  `CREATE TRIGGER block_ai AFTER INSERT ON block BEGIN ${add} END`,
  `CREATE TRIGGER block_ad AFTER DELETE ON block BEGIN ${remove} END`,
  // Other columns change often, and indexing a text anew for them would be the larger part of the work.
  `CREATE TRIGGER block_au AFTER UPDATE OF _id, content, searched_text, property_text ON block
    WHEN old._id <> new._id OR old.property_text IS NOT new.property_text
      OR ${searchedText("old")} IS NOT ${searchedText("new")}
    BEGIN ${remove} ${add} END`,
];
