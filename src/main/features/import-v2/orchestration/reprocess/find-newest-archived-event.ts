import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { listRewinds } from "../../../../services/datastore/retention/prune-link-inputs.ts";
import { traceReturns } from "../../../../services/datastore/rewind/trace-returns.ts";
import { findReconstructableTip } from "../../packages/history/find-reconstructable-tip.ts";

export interface ArchivedEvent {
  readonly eventPackagePath: string;
  readonly ctime: number;
}

const selectNewest = (table: "event_import" | "event_update") => `
  SELECT event_package_path AS eventPackagePath, event.ctime
  FROM ${table} AS imported JOIN event ON event._id = imported.event_id
  WHERE datastore_guid = $guid AND event_package_path IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM json_each($returns)
    WHERE imported.event_sequence > value ->> 'targetSequence' AND imported.event_sequence < value ->> 'eventSequence'
  )
  ORDER BY event.ctime DESC LIMIT 1`;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.reprocess");

/** The last import or update of a datastore that no rewind has undone. */
export function findNewestArchivedEvent(vault: QueryConnection, guid: string): ArchivedEvent | undefined {
  const rewinds = listRewinds(vault, guid);
  const returns = rewinds.length > 0 ? traceReturns(rewinds, findReconstructableTip(vault, guid) ?? 0) : [];
  const parameters = { guid, returns: JSON.stringify(returns) };
  const imported = vault.get<ArchivedEvent>(selectNewest("event_import"), parameters);
  const updated = vault.get<ArchivedEvent>(selectNewest("event_update"), parameters);
  const counts = { importEvents: imported ? 1 : 0, updateEvents: updated ? 1 : 0 };
  logger.debug("Source resolution: queried events", { datastoreGuid: guid, ...counts });
  // On equal times the import holds.
  return imported && updated && updated.ctime > imported.ctime ? updated : (imported ?? updated);
}
