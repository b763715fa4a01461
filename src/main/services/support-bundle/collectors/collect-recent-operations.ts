/*
 * Reads the hundred newest operations over a connection that the application already has, and
 * describes them without names or free text. When there is no such connection or the query fails,
 * the answer keeps its shape, with empty lists, available set to false and the error. It is
 * therefore still a record to be packed and not a missing file.
 */
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

interface OperationRow {
  readonly correlation: string;
  readonly type: string;
  readonly status: string;
  readonly vault_id: string | null;
  readonly started_at: number | null;
  readonly completed_at: number | null;
  readonly duration_ms: number | null;
  readonly data: string | null;
}

const DATABASE = "eventstore.db";
/**
 * Matches the start of a type up to the end of a word: "import" and "import.file" fit, "important"
 * and "import_file" don't.
 */
const LONG_RUNNING = /^(?:import|update|reparse|export|embedding|datastore\.delete|agent\.execution)\b/;

const NEWEST = `
  SELECT correlation, type, status, vault_id, started_at, completed_at, duration_ms, data
  FROM operations ORDER BY started_at DESC LIMIT 100`;

/** What the application has done lately, without what it was done with. */
export async function collectRecentOperations(logger: NamedLogger) {
  const collectedAt = new Date().toISOString();
  const nothing = { available: false, recentOperations: [], runningOperations: [], collectedAt };
  const connections = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  if (!connections?.hasConnection(DATABASE)) {
    return { ...nothing, error: "eventstore.db raw connection is unavailable" };
  }
  try {
    const rows = connections.getRawConnection(DATABASE).prepare<[], OperationRow>(NEWEST).all();
    const recentOperations = rows.map(describeOperation);
    // Picked from the same hundred rows, so a running operation that started before all of them
    // isn't listed.
    const runningOperations = recentOperations.filter(
      ({ status, type }) => status === "running" && LONG_RUNNING.test(type),
    );
    return { available: true, recentOperations, runningOperations, collectedAt };
  } catch (error) {
    logger.debug("Recent operations query failed", { error: messageOf(error) });
    return { ...nothing, error: messageOf(error) };
  }
}

function describeOperation({ correlation, type, status, ...row }: OperationRow) {
  // A row whose data yields no record is still described, with null for the datastore's ids and an
  // empty dataSummary.
  const data = parseRecord(row.data) ?? {};
  // The ids can stand at the top of the data or inside its datastore, and the top goes first: {
  // datastore: { id: 7 } } gives 7, and { datastoreId: 5, datastore: { id: 7 } } gives 5.
  const datastore = isRecord(data.datastore) ? data.datastore : {};
  return {
    correlation,
    type,
    status,
    // It can say what a project, a document or a file is called. The ids are enough.
    summary: null,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    durationMs: row.duration_ms,
    vaultId: row.vault_id,
    datastoreId: data.datastoreId ?? datastore.id ?? null,
    datastoreGuid: data.datastoreGuid ?? datastore.guid ?? null,
    datastoreName: null,
    dataSummary: summarizeData(data),
  };
}

// Its texts can be what the user asked, wrote or was answered.
function summarizeData(data: PlainRecord): string {
  // Keeps only numbers and flags from the top level: { blocks: 3, done: true, title: "x" } becomes
  // "blocks: 3, done: true". Nested values are dropped with the texts.
  return Object.entries(data)
    .filter(([, value]) => typeof value === "number" || typeof value === "boolean")
    .map(([name, value]) => `${name}: ${value}`)
    .join(", ");
}
