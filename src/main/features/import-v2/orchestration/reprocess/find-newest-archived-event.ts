import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

export interface Rewind {
  /** The event whose state came back. */
  readonly target: number;
  /** The newest event that was undone. The rewind's own event follows it. */
  readonly sourceTip: number;
}

export interface ArchivedEvent {
  readonly eventPackagePath: string;
  readonly ctime: number;
}

const selectNewest = (table: "event_import" | "event_update") => `
  SELECT event_package_path AS eventPackagePath, event.ctime
  FROM ${table} AS imported JOIN event ON event._id = imported.event_id
  WHERE datastore_guid = $guid AND event_package_path IS NOT NULL AND (
    event_sequence IS NULL OR event_sequence <= $liveTarget OR NOT EXISTS (
      SELECT 1 FROM event_rewind AS rewind
      WHERE rewind.datastore_guid = $guid
        AND imported.event_sequence > target_sequence AND imported.event_sequence <= source_tip_sequence
    )
  )
  ORDER BY event.ctime DESC LIMIT 1`;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.reprocess");

/** The last import or update of a datastore that no rewind has undone. */
export function findNewestArchivedEvent(vault: QueryConnection, guid: string): ArchivedEvent | undefined {
  const rewinds = vault.all<Rewind>(
    `SELECT target_sequence AS target, source_tip_sequence AS sourceTip
     FROM event_rewind WHERE datastore_guid = ? ORDER BY event_id`,
    guid,
  );
  const parameters = { guid, liveTarget: effectiveRewindTarget(rewinds) ?? null };
  const imported = vault.get<ArchivedEvent>(selectNewest("event_import"), parameters);
  const updated = vault.get<ArchivedEvent>(selectNewest("event_update"), parameters);
  const counts = { importEvents: imported ? 1 : 0, updateEvents: updated ? 1 : 0 };
  logger.debug("Source resolution: queried events", { datastoreGuid: guid, ...counts });
  // On equal times the import holds.
  return imported && updated && updated.ctime > imported.ctime ? updated : (imported ?? updated);
}

/** The event whose state the datastore has come back to: a rewind may lead to an earlier one, which led further back. */
export function effectiveRewindTarget(rewinds: readonly Rewind[]): number | undefined {
  if (rewinds.length === 0) return undefined;
  const newest = rewinds.reduce((best, rewind) => (rewind.sourceTip > best.sourceTip ? rewind : best));
  const targets = new Map(rewinds.map(({ target, sourceTip }) => [sourceTip + 1, target]));
  let live = newest.target;
  for (let next = targets.get(live); next !== undefined; next = targets.get(live)) {
    targets.delete(live);
    live = next;
  }
  return live;
}
