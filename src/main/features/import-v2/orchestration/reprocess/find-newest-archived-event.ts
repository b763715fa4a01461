import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { listRewinds } from "../../../../services/datastore/retention/prune-link-inputs.ts";
import { traceReturns } from "../../../../services/datastore/rewind/trace-returns.ts";
import { findReconstructableTip } from "../../packages/history/find-reconstructable-tip.ts";

export interface ArchivedEvent {
  readonly eventPackagePath: string;
}

const selectFrom = (table: "event_import" | "event_update") => `
  SELECT event_package_path AS eventPackagePath, event_sequence, event_id FROM ${table}
  WHERE datastore_guid = $guid AND event_package_path IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM json_each($returns)
    WHERE event_sequence > value ->> 'targetSequence' AND event_sequence < value ->> 'eventSequence'
  )`;

// By their numbers, since a clock can be put back. What a rebuilt vault began with has none.
const FIND_NEWEST = `
  ${selectFrom("event_import")} UNION ALL ${selectFrom("event_update")}
  ORDER BY event_sequence DESC, event_id DESC LIMIT 1`;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.reprocess");

/** The last import or update of a datastore that no rewind has undone. */
export function findNewestArchivedEvent(vault: QueryConnection, guid: string): ArchivedEvent | undefined {
  const rewinds = listRewinds(vault, guid);
  const returns = rewinds.length > 0 ? traceReturns(rewinds, findReconstructableTip(vault, guid) ?? 0) : [];
  const event = vault.get<ArchivedEvent>(FIND_NEWEST, { guid, returns: JSON.stringify(returns) });
  logger.debug("Source resolution: queried events", { datastoreGuid: guid, hasEvent: event !== undefined });
  return event;
}
