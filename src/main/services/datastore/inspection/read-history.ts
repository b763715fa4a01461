/*
 * Reads a page of a datastore's history, or its statistics, straight from the vault's database.
 * Both entry points open the database through readDatabase and do their work inside its callback.
 * A page is queried first, with details from a second database, the event store, where that can be
 * opened; then one archive policy is looked up and put on each row. Trouble in opening the event
 * store costs only the details, while trouble with the vault's database reaches the caller.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readDatabase } from "../../../database/vault/probe-vault-database.ts";
import type { HistoryPage } from "../../../features/import-v2/packages/history/history-row.ts";
import { queryDatastoreHistory } from "../../../features/import-v2/packages/history/query-datastore-history.ts";
import { queryDatastoreHistoryStats } from "../../../features/import-v2/packages/history/query-datastore-history-stats.ts";
import { resolveDatasourceArchivePolicy } from "../../../features/import-v2/pipeline/v2-plugin-registry.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import type { HistoryAnswer, HistoryStatsAnswer } from "./inspection-records.ts";

/** Names a datastore to a thread. */
export interface HistoryTask {
  readonly vaultDbPath: string;
  readonly datastoreGuid: string;
}

export interface HistoryPageTask extends HistoryTask {
  /**
   * Without a path, the page is read from the vault's database alone.
   */
  readonly eventStorePath: string | undefined;
  readonly limit: number;
  readonly cursor: string | undefined;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");

export function readHistory(task: HistoryPageTask): HistoryAnswer {
  return readDatabase(task.vaultDbPath, (database) => {
    const vault = new QueryConnection(database);
    const page = queryHistory(vault, task);
    // Looked up once per page, since the rows belong to the same datastore and so share its
    // policy.
    const archivePolicy = findArchivePolicy(vault, task.datastoreGuid, page.rows.length);
    return { ...page, rows: page.rows.map((row) => ({ ...row, archivePolicy })) };
  });
}

export function readHistoryStats({ vaultDbPath, datastoreGuid }: HistoryTask): HistoryStatsAnswer {
  return readDatabase(vaultDbPath, (database) =>
    queryDatastoreHistoryStats(new QueryConnection(database), datastoreGuid),
  );
}

function queryHistory(vault: QueryConnection, task: HistoryPageTask): HistoryPage {
  const { datastoreGuid, limit, cursor, eventStorePath } = task;
  const query = (reader: EventStoreReader | null) =>
    queryDatastoreHistory(vault, datastoreGuid, limit, cursor, reader);
  if (!eventStorePath) return query(null);
  // Stays undefined until the event store is open and its reader built, which tells the catch
  // block how far things got.
  let reader: EventStoreReader | undefined;
  try {
    return readDatabase(eventStorePath, (database) => {
      reader = new EventStoreReader(database);
      return query(reader);
    });
  } catch (error) {
    // With a reader there, the error came from the query itself. Running it again without the
    // reader would hide a real failure, so it is passed on.
    if (reader) throw error;
    const message =
      "[DatastoreSubsystem] handleDatastoreHistory: EventStore unavailable (enrichment skipped)";
    logger.warn(message, { error: messageOf(error) });
    return query(null);
  }
}

function findArchivePolicy(
  vault: QueryConnection,
  datastoreGuid: string,
  rowCount: number,
): HistoryAnswer["rows"][number]["archivePolicy"] {
  // Thanks to the LEFT JOIN, a datastore without a datasource still gives a row, with a null name.
  // No row at all means that the datastore itself is unknown.
  const datastore = vault.get<{ datasourceName: string | null }>(
    `SELECT datasource.name AS datasourceName FROM datastore
     LEFT JOIN datasource ON datasource._id = datastore.datasource WHERE datastore.guid = ?`,
    datastoreGuid,
  );
  // An unknown datastore is worth a warning only if it has history rows to label; an empty page
  // stays quiet.
  if (!datastore && rowCount > 0) {
    const message =
      "[DatastoreSubsystem] handleDatastoreHistory: datastore unresolved for the archive policy; using full";
    logger.warn(message, { datastoreGuid });
  }
  const policy = resolveDatasourceArchivePolicy(datastore?.datasourceName);
  // Whatever isn't "manifest-only" is told as "full".
  return policy === "manifest-only" ? policy : "full";
}
