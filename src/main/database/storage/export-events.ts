import { randomUUID } from "node:crypto";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { withSqliteRetry } from "../../core/retry/sqlite-busy-retry.ts";
import { messageOf } from "../../libs/message-of.ts";
import { setUpConnection } from "../connection/set-up-connection.ts";
import { findDatastoreIdByGuid } from "../datastore-lookups.ts";
import { findLongWrite } from "../long-writes.ts";
import { buildCreateTableSql } from "../tables/table-sql.ts";
import { createEventRecord, insertExportEvent } from "../vault/events/event-writers.ts";
import { EVENT_TYPE_IDS, eventExport } from "../vault/schema/event-tables.ts";
import type { RecordedEvent } from "./datastore-lifecycle.ts";
import { createRawSqlExecutor } from "./datastore-sql-executor.ts";

export interface ExportCompletion {
  /** The vault's database file. */
  readonly dbPath: string;
  /** Found by the guid where it is missing. */
  readonly datastoreId: number | null;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datasourceName?: string;
  readonly targetFormat: string;
  readonly outputPath: string;
  readonly totalBlocks: number;
  readonly filesCreated: number;
  readonly totalBytes: number;
  readonly qualityScore: number;
  readonly durationMs: number;
}

const LONGEST_STALL_MS = 20;
/** For those of whom nobody knows how long they write. */
const PATIENCE = { maxAttempts: 100, baseDelayMs: 200, maxDelayMs: 2000 };

/** Writes a finished export into the vault's event log. While somebody else writes there, the window goes on. */
export async function recordExportCompletion(completion: ExportCompletion): Promise<RecordedEvent> {
  try {
    return await withSqliteRetry(async () => {
      await findLongWrite(completion.dbPath)?.ended;
      return write(completion);
    }, PATIENCE);
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

async function write(completion: ExportCompletion): Promise<RecordedEvent> {
  const { dbPath, datastoreName, datasourceName = null, ...columns } = completion;
  const { datastoreGuid, targetFormat } = columns;
  // Otherwise an empty database would take the place of a missing vault.
  const vault = new Database(dbPath, { fileMustExist: true });
  try {
    setUpConnection(vault);
    vault.pragma(`busy_timeout = ${LONGEST_STALL_MS}`);
    vault.exec("BEGIN IMMEDIATE");
    ensureExportEventTable(vault);
    const datastoreId = columns.datastoreId ?? findDatastoreIdByGuid(vault, datastoreGuid) ?? null;
    const executor = createRawSqlExecutor(vault);
    const eventGuid = randomUUID();
    const eventId = await createEventRecord(executor, "export", eventGuid);
    const metadata = JSON.stringify({ datastoreName, datasourceName, targetFormat });
    await insertExportEvent(executor, { ...columns, eventId, datastoreId, metadata });
    vault.exec("COMMIT");
    return { success: true, eventId, eventGuid };
  } finally {
    close(vault);
  }
}

/** Vaults from before exports were recorded lack both. */
export function ensureExportEventTable(vault: Database.Database): void {
  vault
    .prepare("INSERT OR IGNORE INTO event_type (_id, type) VALUES (?, 'export')")
    .run(EVENT_TYPE_IDS.export);
  vault.exec(`${buildCreateTableSql(eventExport)} STRICT`);
}

function close(vault: Database.Database): void {
  try {
    vault.close();
  } catch (error) {
    OTelLoggerFactory.getLogger("kestrune.database.exports").warn("Vault database was not closed", { error });
  }
}
