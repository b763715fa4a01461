import { SIGNS_ALIKE } from "../../../../../shared/search/compared-text.ts";
import { searchedText } from "./searched-text.ts";

export const BLOCK_FULL_TEXT_TRIGGERS = ["block_ai", "block_ad", "block_au"] as const;

/** How texts are cut up for the index: it finds any three characters or more. */
export const BLOCK_TOKENIZER = "trigram case_sensitive 0 remove_diacritics 0";

/** Fills the index anew from the rows of `block`. */
export const REBUILD_BLOCK_FULL_TEXT = "INSERT INTO fts_block(fts_block) VALUES('rebuild')";

/** In UTF-8, all signs from U+2000 to U+2FFF begin with this byte. */
const FIRST_BYTE = "CAST(x'E2' AS TEXT)";
const HAS_FIRST_BYTE = /[\u2000-\u2fff]/;
const IS_ASCII = /[\t-~]/;

/** With many more, older versions of SQLite, as most computers have, take the vault's file for damaged. */
const CALLS_IN_ONE_ANOTHER = 12;

interface Replaced {
  readonly sign: string;
  readonly alike: string;
}

/**
 * As `comparedText`, for SQL. It has to be made of SQLite's own functions, since blocks are written over connections that
 * have no others. To look for each sign in each text would take long: most texts hold none beyond ASCII, or none that
 * begins with that byte.
 */
function comparedSql(text: string, { keepsLines = false } = {}): string {
  const signs = Object.entries(SIGNS_ALIKE).flatMap(([alike, others]) =>
    Array.from(others, (sign): Replaced => ({ sign, alike })),
  );
  const wanted = signs.filter(({ sign }) => sign !== "\0" && !(keepsLines && sign === "\n"));
  const {
    rare = [],
    foreign = [],
    ascii = [],
  } = Object.groupBy(wanted, ({ sign }) => {
    if (IS_ASCII.test(sign)) return "ascii";
    return HAS_FIRST_BYTE.test(sign) ? "rare" : "foreign";
  });
  const usual = [...ascii, ...JOINED_BLANKS];
  return `iif(octet_length(${text}) = length(${text}), ${replaceSigns(text, usual)},
    iif(instr(${text}, ${FIRST_BYTE}), ${replaceMany(text, [...rare, ...foreign, ...usual])},
      ${replaceSigns(text, [...foreign, ...usual])}))`;
}

/** Asterisks are gone by then: one behind each blank tells which blanks follow another. */
const JOINED_BLANKS: readonly Replaced[] = [
  { sign: " ", alike: " *" },
  { sign: "* ", alike: "" },
  { sign: "*", alike: "" },
];

const replaceSigns = (text: string, replaced: readonly Replaced[]): string =>
  replaced.reduce((inner, { sign, alike }) => `replace(${inner}, ${quote(sign)}, ${quote(alike)})`, text);

function replaceMany(text: string, replaced: readonly Replaced[]): string {
  let query = `SELECT ${text} AS text`;
  for (let done = 0; done < replaced.length; done += CALLS_IN_ONE_ANOTHER) {
    const next = replaced.slice(done, done + CALLS_IN_ONE_ANOTHER);
    query = `SELECT ${replaceSigns("text", next)} AS text FROM (${query})`;
  }
  return `(${query})`;
}

const quote = (text: string): string => `'${text.replaceAll("'", "''")}'`;

/**
 * How the index holds both texts of a row of `block`. In that of the properties, each line stays one of its own. Most
 * blocks have none.
 */
export const indexedTexts = (row: string) => ({
  content: comparedSql(searchedText(row)),
  properties: `iif(${row}.property_text = '', '', ${comparedSql(`${row}.property_text`, { keepsLines: true })})`,
});

const block = indexedTexts("block");
const added = indexedTexts("new");
const removed = indexedTexts("old");
const add = `INSERT INTO fts_block(rowid, content, property_text)
  VALUES (new._id, ${added.content}, ${added.properties});`;
const remove = `INSERT INTO fts_block(fts_block, rowid, content, property_text)
  VALUES ('delete', old._id, ${removed.content}, ${removed.properties});`;

/** The index of what a person reads, which stores none of that text, and the triggers that keep it true. */
export const CREATE_BLOCK_FULL_TEXT: readonly string[] = [
  `CREATE VIEW block_text AS SELECT _id, ${block.content} AS content, ${block.properties} AS property_text FROM block`,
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
