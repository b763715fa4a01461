/*
 * Returns those of the given active datastores whose newest embedding job has ended and names a
 * model other than NO_MODEL.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { NO_MODEL } from "./embedding-jobs.ts";

export interface EmbeddedDatastore {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
}

/** Those of the given datastores that were embedded since their vectors were last removed. None that has a job. */
export function findEmbeddedDatastores(
  vault: QueryConnection,
  datastoreGuids: readonly string[],
): EmbeddedDatastore[] {
  // Only the newest job by created_at counts, with rowid breaking ties, so an older completed job
  // is of no use once a newer one is pending. A config without a modelKey drops out too, since
  // comparing NULL is never true.
  return vault.all<EmbeddedDatastore>(
    `SELECT datastore._id AS datastoreId, datastore.guid AS datastoreGuid
    FROM datastore JOIN augmentation_jobs AS job ON job.rowid = (
      SELECT latest.rowid FROM augmentation_jobs AS latest
      WHERE latest.augmentation_type = 'embedding' AND latest.datastore_guid = datastore.guid
      ORDER BY latest.created_at DESC, latest.rowid DESC LIMIT 1)
    WHERE datastore.guid IN (SELECT value FROM json_each(?)) AND datastore.status = 'active'
      AND job.status IN ('completed', 'failed', 'cancelled')
      AND json_valid(job.config_json) AND json_extract(job.config_json, '$.modelKey') <> ?`,
    JSON.stringify(datastoreGuids),
    NO_MODEL.modelKey,
  );
}
