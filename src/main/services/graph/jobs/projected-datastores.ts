import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { GRAPH_CONSUMER } from "./graph-job-source.ts";

const MARK = "graph_projected:";

// Their temporary databases were gone before the graph came to them.
const MISSED_IMPORTS = `
  SELECT missed.import_id FROM tempdb_consumer_status AS missed
  JOIN event ON event.guid = missed.import_id
  JOIN (
    SELECT event_id, datastore_guid FROM event_import
    UNION ALL SELECT event_id, datastore_guid FROM event_update
    UNION ALL SELECT event_id, datastore_guid FROM event_reparse
  ) AS changed ON changed.event_id = event._id
  WHERE missed.consumer = '${GRAPH_CONSUMER}' AND missed.state = 'registered'
    AND missed.import_id NOT IN (SELECT import_id FROM tempdb_registration)`;

const IS_IN_LINE = `(EXISTS (SELECT 1 FROM vault_settings WHERE key = '${MARK}' || datastore.guid)
  AND NOT EXISTS (${MISSED_IMPORTS} AND changed.datastore_guid = datastore.guid))`;

/**
 * Remembers in each vault which of its datastores the graph is in line with. The others are projected whole: those from
 * before there was a graph, or that changed while it was switched off, whose last job was given up, or which it has missed an
 * import of.
 */
export class ProjectedDatastores {
  readonly #connect: (vaultId: string) => QueryConnection;

  constructor(connect: (vaultId: string) => QueryConnection) {
    this.#connect = connect;
  }

  has(vaultId: string, datastoreGuid: string): boolean {
    const sql = `SELECT 1 FROM datastore WHERE guid = ? AND ${IS_IN_LINE}`;
    return this.#connect(vaultId).get(sql, datastoreGuid) !== undefined;
  }

  listMissing(vaultId: string): string[] {
    const rows = this.#connect(vaultId).all<{ guid: string }>(
      `SELECT guid FROM datastore WHERE status IS NOT 'deleting'
        AND EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)
        AND NOT ${IS_IN_LINE}`,
    );
    return rows.map(({ guid }) => guid);
  }

  async remember(vaultId: string, datastoreGuid: string): Promise<void> {
    await writeWithoutStalling(
      () => this.#connect(vaultId),
      (vault) => {
        const now = Buffer.from(new Date().toISOString());
        vault.run(
          "INSERT OR REPLACE INTO vault_settings (key, value) VALUES (?, ?)",
          MARK + datastoreGuid,
          now,
        );
        vault.run(
          `DELETE FROM vault_settings WHERE key GLOB ? || '*'
            AND substr(key, ?) NOT IN (SELECT guid FROM datastore)`,
          MARK,
          MARK.length + 1,
        );
      },
    );
  }

  forget(vaultId: string, datastoreGuid: string): Promise<void> {
    return this.#delete(vaultId, MARK + datastoreGuid);
  }

  forgetAll(vaultId: string): Promise<void> {
    return this.#delete(vaultId, `${MARK}*`);
  }

  /** To be called once there is a job that projects the whole datastore, with all that was missed. */
  async settleMissed(vaultId: string, datastoreGuid: string): Promise<void> {
    await writeWithoutStalling(
      () => this.#connect(vaultId),
      (vault) =>
        vault.run(
          `UPDATE tempdb_consumer_status SET state = 'failed', updated_at = ?
            WHERE consumer = ? AND import_id IN (${MISSED_IMPORTS} AND changed.datastore_guid = ?)`,
          Date.now(),
          GRAPH_CONSUMER,
          datastoreGuid,
        ),
    );
  }

  async #delete(vaultId: string, pattern: string): Promise<void> {
    const sql = "SELECT 1 FROM vault_settings WHERE key GLOB ? LIMIT 1";
    if (!this.#connect(vaultId).get(sql, pattern)) return;
    await writeWithoutStalling(
      () => this.#connect(vaultId),
      (vault) => vault.run("DELETE FROM vault_settings WHERE key GLOB ?", pattern),
    );
  }
}
