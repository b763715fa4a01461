const SELECTION = `SELECT block._id, block.content, block.source_uid, block.ctime,
  datastore._id AS datastore_id, datastore.name AS datastore_name,
  datasource._id AS datasource_id, datasource.name AS datasource_name
FROM block`;
const JOINS = `JOIN datastore ON block.datastore = datastore._id
JOIN datasource ON datastore.datasource = datasource._id`;
const WORDS = "JOIN fts_block ON block._id = fts_block.rowid";
const NEWEST = "ORDER BY block.ctime DESC\nLIMIT 10";

/** Questions with the queries that answer them. */
export const FEW_SHOT_SQL_EXAMPLES = [
  {
    question: "What do I have about machine learning?",
    reasoning: "A search for a topic: full-text search, newest first",
    sql: [SELECTION, WORDS, JOINS, `WHERE fts_block MATCH '"machine learning"'`, NEWEST].join("\n"),
    explanation: "Finds blocks that mention machine learning",
  },
  {
    question: "Show me my most recent notes",
    reasoning: "No topic is named, so no full-text search: the newest blocks",
    sql: [SELECTION, JOINS, NEWEST].join("\n"),
    explanation: "Lists the newest blocks",
  },
  {
    question: "Which invoices came last week?",
    reasoning: "A kind of item and a time: full-text search, and ctime in milliseconds",
    sql: [
      SELECTION,
      WORDS,
      JOINS,
      `WHERE fts_block MATCH '"invoice"'`,
      "AND block.ctime >= unixepoch('now', '-7 days') * 1000",
      NEWEST,
    ].join("\n"),
    explanation: "Finds blocks of the last seven days that mention an invoice",
  },
] as const;
