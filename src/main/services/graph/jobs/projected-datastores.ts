import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";

const MARK = "graph_projected:";

/**
 * Remembers in each vault which of its datastores the graph is in line with. The others are projected whole: those from
 * before there was a graph, or that changed while it was switched off, or whose last job was given up.
 */
export class ProjectedDatastores {
  readonly #connect: (vaultId: string) => QueryConnection;

  constructor(connect: (vaultId: string) => QueryConnection) {
    this.#connect = connect;
  }

  has(vaultId: string, datastoreGuid: string): boolean {
    const sql = "SELECT 1 FROM vault_settings WHERE key = ?";
    return this.#connect(vaultId).get(sql, MARK + datastoreGuid) !== undefined;
  }

  listMissing(vaultId: string): string[] {
    const rows = this.#connect(vaultId).all<{ guid: string }>(
      `SELECT guid FROM datastore WHERE status IS NOT 'deleting'
        AND EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)
        AND NOT EXISTS (SELECT 1 FROM vault_settings WHERE key = ? || guid)`,
      MARK,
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

  async forget(vaultId: string, datastoreGuid: string): Promise<void> {
    if (!this.has(vaultId, datastoreGuid)) return;
    await this.#delete(vaultId, MARK + datastoreGuid);
  }

  async forgetAll(vaultId: string): Promise<void> {
    const sql = "SELECT 1 FROM vault_settings WHERE key GLOB ? || '*' LIMIT 1";
    if (this.#connect(vaultId).get(sql, MARK)) await this.#delete(vaultId, `${MARK}*`);
  }

  async #delete(vaultId: string, pattern: string): Promise<void> {
    await writeWithoutStalling(
      () => this.#connect(vaultId),
      (vault) => vault.run("DELETE FROM vault_settings WHERE key GLOB ?", pattern),
    );
  }
}
