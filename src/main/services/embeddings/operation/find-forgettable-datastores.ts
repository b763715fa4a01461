import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { NO_MODEL } from "./embedding-jobs.ts";

export interface ForgettableDatastore {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
}

/**
 * The datastores whose vectors nobody keeps up to date, unless they are embedded anew: their last job was cut off, or the
 * user has left them out since. None that has a job.
 */
export function findForgettableDatastores(
  vault: QueryConnection,
  leftOutGuids: readonly string[],
): ForgettableDatastore[] {
  return vault.all<ForgettableDatastore>(
    `SELECT datastore._id AS datastoreId, datastore.guid AS datastoreGuid
    FROM datastore JOIN augmentation_jobs AS job ON job.rowid = (
      SELECT latest.rowid FROM augmentation_jobs AS latest
      WHERE latest.augmentation_type = 'embedding' AND latest.datastore_guid = datastore.guid
      ORDER BY latest.created_at DESC, latest.rowid DESC LIMIT 1)
    WHERE datastore.status = 'active' AND json_valid(job.config_json)
      AND json_extract(job.config_json, '$.modelKey') <> ?
      AND (job.status = 'cancelled'
        OR (job.status IN ('completed', 'failed') AND datastore.guid IN (SELECT value FROM json_each(?))))`,
    ...[NO_MODEL.modelKey, JSON.stringify(leftOutGuids)],
  );
}
