import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";
import { NO_MODEL } from "./embedding-jobs.ts";

type Flag = 0 | 1;

/** How far a datastore is embedded with one model. */
export interface DatastoreCoverage {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  /** A part of it is not embedded. */
  readonly isOwed: Flag;
  /** It has a job, or gets one as soon as nothing is in the way. */
  readonly isWaiting: Flag;
  readonly isOpenToAi: Flag;
}

export interface CoverageQuery {
  readonly modelKey: string;
  /** Vectors of older jobs are gone. In milliseconds since the Unix epoch. */
  readonly vectorsSince: number;
}

// A job covers the import that it was made for, or all that came before it if it has embedded the whole datastore. The
// documents of projects are not embedded: no search finds them.
const COVERAGE = `
  WITH job AS MATERIALIZED (
    SELECT datastore_guid, source_id, created_at,
      json_extract(config_json, '$.isWhole') AS is_whole,
      json_extract(config_json, '$.rewindEventSequence') AS rewind_sequence
    FROM augmentation_jobs
    WHERE augmentation_type = 'embedding' AND status NOT IN ('failed', 'cancelled')
      AND json_valid(config_json) AND json_extract(config_json, '$.modelKey') = ?
      AND created_at > ? AND error_summary IS NULL
  ),
  covered AS MATERIALIZED (
    SELECT datastore_guid, max(iif(is_whole, created_at, 0)) AS until FROM job GROUP BY datastore_guid
  ),
  changed AS (
    SELECT event_id, datastore_guid, NULL AS rewind_sequence FROM event_import WHERE added_blocks > 0
    UNION ALL SELECT event_id, datastore_guid, NULL FROM event_update
      WHERE added_blocks + changed_blocks + deleted_blocks > 0
    UNION ALL SELECT event_id, datastore_guid, NULL FROM event_reparse WHERE reparsed_blocks > 0
    UNION ALL SELECT event_id, datastore_guid, event_sequence FROM event_rewind
      WHERE added_blocks + changed_blocks + deleted_blocks > 0
  ),
  waiting AS MATERIALIZED (
    SELECT changed.datastore_guid FROM tempdb_registration
    JOIN tempdb_consumer_status AS consumer USING (import_id)
    JOIN event ON event.guid = consumer.import_id JOIN changed ON changed.event_id = event._id
    WHERE consumer.consumer = 'embedding' AND consumer.state = 'registered'
    UNION ALL
    SELECT changed.datastore_guid FROM event JOIN changed ON changed.event_id = event._id
    WHERE event.guid IN (SELECT value FROM json_each(?))
    UNION ALL
    SELECT datastore_guid FROM augmentation_jobs
    WHERE augmentation_type = 'embedding' AND status IN ('pending', 'running', 'paused', 'pending_resume')
  ),
  missed AS MATERIALIZED (
    SELECT DISTINCT changed.datastore_guid FROM changed
    JOIN event ON event._id = changed.event_id
    LEFT JOIN covered ON covered.datastore_guid = changed.datastore_guid
    WHERE event.ctime > coalesce(covered.until, 0)
      AND event.guid NOT IN (SELECT source_id FROM job WHERE source_id IS NOT NULL)
      AND (changed.rewind_sequence IS NULL OR NOT EXISTS (
        SELECT 1 FROM job WHERE job.datastore_guid = changed.datastore_guid
          AND job.rewind_sequence = changed.rewind_sequence))
    UNION ALL
    -- Texts that were only moved count as unchanged, but without a job that embeds them their vectors are lost as well.
    SELECT vain.datastore_guid FROM augmentation_jobs AS vain LEFT JOIN covered USING (datastore_guid)
    WHERE augmentation_type = 'embedding' AND created_at > coalesce(covered.until, 0)
      AND (status IN ('failed', 'cancelled')
        OR json_valid(config_json) AND json_extract(config_json, '$.modelKey') = ?)
    UNION ALL
    -- No import tells of texts that were derived from others. Some come and go with what the AI may read.
    SELECT datastore.guid FROM datasource
    JOIN datastore ON datastore.datasource = datasource._id JOIN block ON block.datastore = datastore._id
    WHERE datasource.name = ? GROUP BY datastore._id
    HAVING max(max(block.mtime), datastore.mtime) >= coalesce((SELECT until FROM covered
      WHERE covered.datastore_guid = datastore.guid), 0)
  )
  SELECT datastore._id AS datastoreId, datastore.guid AS datastoreGuid,
    datastore.guid IN (SELECT datastore_guid FROM missed)
      OR (datastore.guid NOT IN (SELECT datastore_guid FROM covered)
        AND EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)) AS isOwed,
    datastore.guid IN (SELECT datastore_guid FROM waiting) AS isWaiting,
    (${OPEN_TO_AI}) AS isOpenToAi
  FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datastore.status = 'active' AND datastore.source_domain IS NOT 'project'`;

export interface OwedDatastoreQuery extends CoverageQuery {
  /** Whether texts leave this computer, which the user may have ruled out for some. */
  readonly isCloud: boolean;
  readonly excludedGuids: readonly string[];
  /** By id. They still tidy up after their changes are recorded, and get their own jobs at their very end. */
  readonly unfinishedImports?: readonly string[];
}

/**
 * A datastore of which a part was not embedded with this model: it was imported before the user chose it, while embedding
 * was switched off, or the vault was built anew. One that has a job gets to its turn by itself.
 */
export async function findOwedDatastore(
  vault: QueryConnection,
  { isCloud, excludedGuids, unfinishedImports, ...query }: OwedDatastoreQuery,
): Promise<Pick<DatastoreCoverage, "datastoreId" | "datastoreGuid"> | undefined> {
  const [datastore] = await readInThread<DatastoreCoverage>(
    vault,
    `SELECT datastoreId, datastoreGuid FROM (${COVERAGE})
      WHERE isOwed AND NOT isWaiting AND (isOpenToAi OR ?)
        AND datastoreGuid NOT IN (SELECT value FROM json_each(?))
      ORDER BY datastoreId LIMIT 1`,
    ...toParameters(query, unfinishedImports),
    isCloud ? 0 : 1,
    JSON.stringify(excludedGuids),
  );
  return datastore;
}

export interface ReportedCoverage extends DatastoreCoverage {
  /** Its last job has ended without having embedded all of its texts. */
  readonly hasFailed: Flag;
}

/** Of all datastores that can be read. */
export function readDatastoreCoverage(
  vault: QueryConnection,
  query: CoverageQuery,
): Promise<ReportedCoverage[]> {
  return readInThread<ReportedCoverage>(
    vault,
    `SELECT coverage.*,
      coalesce((SELECT status = 'failed' OR (status = 'completed' AND failed_tasks > 0)
        FROM augmentation_jobs WHERE augmentation_type = 'embedding' AND datastore_guid = datastoreGuid
        ORDER BY created_at DESC, rowid DESC LIMIT 1), 0) AS hasFailed
    FROM (${COVERAGE}) AS coverage`,
    ...toParameters(query),
  );
}

function toParameters(
  { modelKey, vectorsSince }: CoverageQuery,
  unfinishedImports: readonly string[] = [],
): unknown[] {
  const importIds = JSON.stringify(unfinishedImports);
  return [modelKey, vectorsSince, importIds, NO_MODEL.modelKey, DERIVED_DATASOURCE];
}
