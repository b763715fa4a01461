/*
 * Builds the event store: a log of events, a full-text index over it, payloads kept beside it and
 * a table of operations. The `seq` of an event ties the first three together, as the row id of the
 * text index and as the key of the blobs. Triggers carry each change of an event's text into the
 * index, so whoever writes events need not know of it. Versions 2 and 4 only add indexes on fields
 * inside the JSON columns, all through one helper.
 */
import type { QueryConnection } from "../../connection/query-connection.ts";
import type { SchemaMigration } from "../../migration/schema-migration.ts";

const createEventLog: SchemaMigration = {
  version: 1,
  name: "create_event_log",
  isTransactional: true,
  up(connection) {
    // AUTOINCREMENT keeps the `seq` of a deleted event from being given out again, so a number
    // once noted elsewhere never comes to mean another event.
    connection.run(`
      CREATE TABLE IF NOT EXISTS events (
        seq INTEGER PRIMARY KEY AUTOINCREMENT,
        id TEXT NOT NULL UNIQUE,
        timestamp INTEGER NOT NULL,
        type TEXT NOT NULL,
        version INTEGER NOT NULL DEFAULT 1,
        correlation TEXT NOT NULL,
        causation TEXT,
        source TEXT NOT NULL,
        actor TEXT,
        interface TEXT,
        vault_id TEXT,
        severity TEXT NOT NULL DEFAULT 'info',
        summary TEXT NOT NULL,
        data TEXT,
        refs TEXT,
        duration_ms INTEGER,
        tags TEXT
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_correlation ON events(correlation)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_type ON events(type)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_timestamp ON events(timestamp)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_vault_id ON events(vault_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_source ON events(source)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_events_actor ON events(actor)");
    // Holds only events at the start or end of something: "import.completed" is in it,
    // "import.progress" is not. SQLite uses it only for queries whose own condition on `type`
    // implies this one.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_events_terminal ON events(correlation, timestamp)
      WHERE type LIKE '%.completed' OR type LIKE '%.failed' OR type LIKE '%.started' OR type LIKE '%.cancelled'`);
    // Serves only queries that use the same expression. As the expression is computed on each
    // write, an event whose `refs` is malformed JSON is refused, while NULL is accepted.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_events_datastore_guid ON events(json_extract(refs, '$.datastoreGuid'))`);
    // Must come after the table `events`, to which the triggers are attached.
    createEventTextIndex(connection);
    connection.run(`
      CREATE TABLE IF NOT EXISTS operations (
        correlation TEXT PRIMARY KEY,
        type TEXT NOT NULL,
        status TEXT NOT NULL,
        actor TEXT,
        interface TEXT,
        vault_id TEXT,
        started_at INTEGER,
        completed_at INTEGER,
        duration_ms INTEGER,
        summary TEXT,
        event_count INTEGER DEFAULT 1,
        data TEXT
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_operations_type ON operations(type)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_operations_status ON operations(status)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_operations_started_at ON operations(started_at)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_operations_vault_id ON operations(vault_id)");
  },
};

// The index keeps no text of its own. An entry whose event changed or went without its knowledge makes reading the
// hit fail as if the file were damaged.
function createEventTextIndex(connection: QueryConnection): void {
  // FTS5 finds the entries to remove by the text it is given, so these must be the old values,
  // exactly as they were indexed. By the time the trigger runs, the table already holds the new
  // ones.
  const forget =
    "INSERT INTO events_fts(events_fts, rowid, summary, data) VALUES ('delete', old.seq, old.summary, old.data)";
  const add = "INSERT INTO events_fts(rowid, summary, data) VALUES (new.seq, new.summary, new.data)";
  // Starts out empty and is filled by the triggers alone. `content_rowid` makes the row id of a
  // hit the `seq` of its event.
  connection.run(`
    CREATE VIRTUAL TABLE IF NOT EXISTS events_fts
    USING fts5(summary, data, content='events', content_rowid='seq')`);
  connection.run(`
    CREATE TRIGGER IF NOT EXISTS events_fts_insert AFTER INSERT ON events BEGIN ${add}; END`);
  connection.run(`
    CREATE TRIGGER IF NOT EXISTS events_fts_delete AFTER DELETE ON events BEGIN ${forget}; END`);
  // The old text has to go before the new one is added under the same row id. An update that sets
  // neither `summary` nor `data` leaves the index alone.
  connection.run(`
    CREATE TRIGGER IF NOT EXISTS events_fts_update AFTER UPDATE OF summary, data ON events
    BEGIN ${forget}; ${add}; END`);
}

const indexEventRefs: SchemaMigration = {
  version: 2,
  name: "index_event_refs",
  isTransactional: true,
  up(connection) {
    indexJsonField(connection, "idx_events_refs_actionid", "refs", "$.actionId");
    indexJsonField(connection, "idx_events_refs_runmode", "refs", "$.runMode");
    // The inner quotes make the dotted name one key; without them the path would lead through
    // nested objects.
    indexJsonField(connection, "idx_events_data_toolname", "data", '$."gen_ai.tool.name"');
  },
};

const createEventBlobs: SchemaMigration = {
  version: 3,
  name: "create_event_blobs",
  isTransactional: true,
  up(connection) {
    // The key allows one payload for each event. The cascade works only on connections that
    // enforce foreign keys.
    connection.run(`
      CREATE TABLE IF NOT EXISTS event_blobs (
        event_seq INTEGER PRIMARY KEY,
        payload BLOB NOT NULL,
        mime TEXT NOT NULL DEFAULT 'application/json',
        original_size INTEGER NOT NULL,
        FOREIGN KEY (event_seq) REFERENCES events(seq) ON DELETE CASCADE
      )`);
  },
};

const indexEventThreadIds: SchemaMigration = {
  version: 4,
  name: "index_event_thread_ids",
  isTransactional: true,
  up(connection) {
    // A thread's id may stand at any of these four paths, and an index on an expression serves one
    // path only.
    indexJsonField(connection, "idx_events_refs_threadid", "refs", "$.threadId");
    indexJsonField(connection, "idx_events_data_threadid", "data", "$.threadId");
    indexJsonField(connection, "idx_events_data_receipt_threadid", "data", "$.receipt.threadId");
    indexJsonField(connection, "idx_events_data_context_threadid", "data", "$.context.threadId");
  },
};

// Most events lack the field, and those take no room in the index.
function indexJsonField(connection: QueryConnection, index: string, column: string, path: string): void {
  // Index, column and path go into the SQL as they are, since an index definition takes no bound
  // parameters. They must therefore be constants of this code, and a path must hold no single
  // quote. Queries need the same expression to use the index.
  const field = `json_extract(${column}, '${path}')`;
  connection.run(`CREATE INDEX IF NOT EXISTS ${index} ON events(${field}) WHERE ${field} IS NOT NULL`);
}

export const eventstoreMigrations: readonly SchemaMigration[] = [
  createEventLog,
  indexEventRefs,
  createEventBlobs,
  indexEventThreadIds,
];
