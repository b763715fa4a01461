/*
 * Answers with a single query, read in a thread, whether an import registered for embedding has
 * changed a datastore that has no open embedding job.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";

/**
 * The import's guid leads to its event, which may be recorded as an import, an update or a
 * reparse, hence the union. NOT EXISTS is tested for each changed datastore: of two, one without
 * an open job is enough.
 */
const POSTPONED_IMPORT = `
  SELECT 1 FROM tempdb_registration
  JOIN tempdb_consumer_status AS consumer USING (import_id)
  JOIN event ON event.guid = import_id
  JOIN (
    SELECT event_id, datastore_guid FROM event_import
    UNION ALL SELECT event_id, datastore_guid FROM event_update
    UNION ALL SELECT event_id, datastore_guid FROM event_reparse
  ) AS changed ON changed.event_id = event._id
  WHERE consumer.consumer = 'embedding' AND consumer.state = 'registered' AND NOT EXISTS (
    SELECT 1 FROM augmentation_jobs AS job
    WHERE job.augmentation_type = 'embedding' AND job.datastore_guid = changed.datastore_guid
      AND job.status IN ('pending', 'running', 'paused', 'pending_resume'))
  LIMIT 1`;

/** Whether an import is still to be embedded, though it doesn't wait for an earlier job of its datastore. */
export async function hasPostponedImport(vault: QueryConnection): Promise<boolean> {
  return (await readInThread(vault, POSTPONED_IMPORT)).length > 0;
}
