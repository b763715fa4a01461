import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { EventStoreReader } from "../../../../services/event-store/event-store-reader.ts";
import type { HistoryEventType, HistoryPage, HistoryRow, RetentionTier } from "./history-row.ts";
import { isVerdictFresh } from "./is-verdict-fresh.ts";
import { VERDICTS, type Verdict } from "./verification-marker.ts";

const MAX_ROWS = 100;

const log = OTelLoggerFactory.getLogger("kestrune.datastore.history");

interface StoredEvent {
  readonly event_id: number;
  readonly guid: string;
  readonly type: HistoryEventType;
  readonly ctime: number;
  readonly event_sequence: number | null;
  readonly no_package: number | null;
  readonly event_package_path: string | null;
  readonly added_blocks: number;
  readonly changed_blocks: number;
  readonly deleted_blocks: number;
  readonly reparsed_blocks: number;
  readonly verdict: string | null;
  readonly verified_at: number | null;
  readonly verifier_version: string | null;
  readonly max_event_ctime: number | null;
  readonly previous_sequence: number | null;
  readonly is_tip: number;
}

const PACKAGE_COLUMNS =
  "event_sequence, no_package, event_package_path, verdict, verified_at, verifier_version";
const NO_PACKAGE_COLUMNS = "NULL, NULL, NULL, NULL, NULL, NULL";
const LEGS = [
  ["import", "added_blocks", "0", "0", "0", PACKAGE_COLUMNS],
  ["update", "added_blocks", "changed_blocks", "deleted_blocks", "0", PACKAGE_COLUMNS],
  ["delete", "0", "0", "deleted_blocks", "0", NO_PACKAGE_COLUMNS],
  ["reparse", "0", "0", "0", "reparsed_blocks", PACKAGE_COLUMNS],
  ["rewind", "added_blocks", "changed_blocks", "deleted_blocks", "0", PACKAGE_COLUMNS],
] as const;
const PACKAGE_TYPES = ["import", "update", "reparse", "rewind"] as const;

// Each begins with the datastore's own events: a vault holds those of all its datastores.
const EVENTS = LEGS.map(
  ([type, added, changed, deleted, reparsed, columns]) => `
    SELECT * FROM (
      SELECT event_id, '${type}' AS type, ${added} AS added_blocks, ${changed} AS changed_blocks,
        ${deleted} AS deleted_blocks, ${reparsed} AS reparsed_blocks, ${columns}
      FROM event_${type} WHERE datastore_guid = $guid AND event_id < $before ORDER BY event_id DESC LIMIT $limit
    )`,
).join(" UNION ALL ");
const EVENT_TIMES = LEGS.map(
  ([type]) => `
    SELECT max(ctime) AS ctime FROM event_${type} JOIN event ON event._id = event_id WHERE datastore_guid = $guid`,
).join(" UNION ALL ");
const highestSequence = (condition: string) =>
  `(SELECT max(sequence) FROM (${PACKAGE_TYPES.map(
    (type) => `
      SELECT max(event_sequence) AS sequence FROM event_${type} WHERE datastore_guid = $guid AND ${condition}`,
  ).join(" UNION ALL ")}))`;

const SELECT_PAGE = `
  WITH found (event_id, type, added_blocks, changed_blocks, deleted_blocks, reparsed_blocks,
    event_sequence, no_package, event_package_path, verdict, verified_at, verifier_version) AS (${EVENTS})
  SELECT found.*, event.guid, event.ctime,
    (SELECT max(ctime) FROM (${EVENT_TIMES})) AS max_event_ctime,
    ${highestSequence("event_sequence < found.event_sequence")} AS previous_sequence,
    coalesce(found.event_sequence = ${highestSequence("event_sequence IS NOT NULL")}, 0) AS is_tip
  FROM found JOIN event ON event._id = found.event_id
  ORDER BY found.event_id DESC LIMIT $limit`;

/** One page of what happened to a datastore, the newest first. The cursor comes from the page before. */
export function queryDatastoreHistory(
  vaultDb: QueryConnection,
  datastoreGuid: string,
  limit: number,
  cursor?: string,
  eventStoreReader: Pick<EventStoreReader, "getOperation"> | null = null,
): HistoryPage {
  const pageRows = Math.min(Math.max(Math.trunc(limit) || 1, 1), MAX_ROWS);
  const found = selectEvents(vaultDb, datastoreGuid, pageRows + 1, cursor);
  const events = found.slice(0, pageRows);
  const grades = fetchGrades(vaultDb, events);
  const rows = events.map((event): HistoryRow => {
    const operation = findOperation(eventStoreReader, event.guid);
    return {
      ...toHistoryRow(event),
      grade: grades.get(event.guid) ?? null,
      durationMs: operation?.duration_ms ?? null,
      operationStatus: operation?.status ?? null,
    };
  });
  const hasMore = found.length > pageRows;
  return { rows, hasMore, ...(hasMore && { nextCursor: String(rows.at(-1)!.eventId) }) };
}

/** Null where nothing is known to have happened to it. */
export function findNewestEventTime(vaultDb: QueryConnection, guid: string): number | null {
  return vaultDb.get<{ ctime: number | null }>(`SELECT max(ctime) AS ctime FROM (${EVENT_TIMES})`, { guid })!
    .ctime;
}

function selectEvents(
  vaultDb: QueryConnection,
  guid: string,
  limit: number,
  cursor: string | undefined,
): readonly StoredEvent[] {
  const lastId = Number.parseInt(cursor ?? "", 10);
  const before = Number.isFinite(lastId) ? lastId : Number.MAX_SAFE_INTEGER;
  try {
    return vaultDb.all<StoredEvent>(SELECT_PAGE, { guid, limit, before });
  } catch (error) {
    const details = { datastoreGuid: guid, error: messageOf(error) };
    log.error("[queryDatastoreHistory] SQL error", details);
    throw error;
  }
}

// An event bears the id of its import, which also names the import's grade and its operation.
function fetchGrades(vaultDb: QueryConnection, events: readonly StoredEvent[]): ReadonlyMap<string, string> {
  try {
    const grades = vaultDb.all<{ correlation_id: string; overall_grade: string }>(
      `SELECT correlation_id, overall_grade FROM import_quality
       WHERE correlation_id IN (SELECT value FROM json_each(?)) AND overall_grade IS NOT NULL`,
      JSON.stringify(events.map(({ guid }) => guid)),
    );
    return new Map(grades.map((row) => [row.correlation_id, row.overall_grade]));
  } catch (error) {
    log.warn("[queryDatastoreHistory] import_quality grade fetch failed", { error: messageOf(error) });
    return new Map();
  }
}

function findOperation(reader: Pick<EventStoreReader, "getOperation"> | null, importId: string) {
  if (!reader || !importId) return null;
  try {
    return reader.getOperation(importId);
  } catch (error) {
    log.warn("[queryDatastoreHistory] EventStore getOperation failed (enrichment skipped — row kept)", {
      importId,
      error: messageOf(error),
    });
    return null;
  }
}

function toHistoryRow(event: StoredEvent): Omit<HistoryRow, "grade" | "durationMs" | "operationStatus"> {
  const verdict = VERDICTS.find((known) => known === event.verdict) ?? null;
  const hasPackage = event.event_sequence !== null && !event.no_package;
  const verdictFresh = isVerdictFresh({
    verdict,
    verifierVersion: event.verifier_version,
    verifiedAt: event.verified_at,
    maxEventCtime: event.max_event_ctime,
  });
  return {
    eventId: event.event_id,
    eventGuid: event.guid,
    eventType: event.type,
    ctime: event.ctime,
    eventSequence: event.event_sequence,
    hasPackage,
    eventPackagePath: event.event_package_path,
    addedBlocks: event.added_blocks,
    changedBlocks: event.changed_blocks,
    deletedBlocks: event.deleted_blocks,
    reparsedBlocks: event.reparsed_blocks,
    verdict,
    verified: verdict !== null,
    verifiedAt: event.verified_at,
    verifierVersion: event.verifier_version,
    verdictFresh,
    previousSequence: event.previous_sequence,
    reconstructible: verdict === "v2-invertibility" || (!verdict && event.type === "import" && hasPackage),
    retentionTier: tierOf(verdictFresh && !event.is_tip ? verdict : null),
  };
}

function tierOf(freshVerdict: Verdict | null): RetentionTier {
  if (freshVerdict === "v2-invertibility") return "reconstructible";
  return freshVerdict === "legacy-consistency" ? "legacy" : "live";
}
