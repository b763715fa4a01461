import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { deleteEvents } from "../../event-store/delete-events.ts";
import type { DeletionNote } from "./deletion-notes.ts";

type FormerVault = Pick<DeletionNote, "vaultId" | "taskIds">;

const DATABASE = "eventstore.db";

// What the assistant did goes with its conversations, by whose events it is found.
const OF_VAULT = "vault_id = @vaultId AND type NOT GLOB 'agent.*'";
const OF_SCHEDULES = "json_extract(data, '$.taskId') IN (SELECT value FROM json_each(@taskIds))";

const EVENTS = `
  SELECT seq FROM events WHERE ${OF_VAULT}
  UNION SELECT seq FROM events WHERE type GLOB 'schedule.*' AND ${OF_SCHEDULES}
  UNION SELECT seq FROM events WHERE type = 'vault.opened' AND json_extract(data, '$.vault.id') = @vaultId`;

const DELETE_OPERATIONS = `
  DELETE FROM operations WHERE (${OF_VAULT}) OR (type = 'schedule' AND ${OF_SCHEDULES})`;

/** The history of what was done in vaults. It names their sources, and so it goes with their records. */
export class VaultActivities {
  readonly #findConnections: () => DatabaseInfrastructure["connectionManager"] | undefined;
  readonly #end = new AbortController();
  #running: Promise<void> = Promise.resolve();

  constructor(findConnections: () => DatabaseInfrastructure["connectionManager"] | undefined) {
    this.#findConnections = findConnections;
  }

  /** Deletes what is told of a vault that is gone. One is done after the other. */
  erase(vault: FormerVault): Promise<void> {
    const run = this.#running.then(() => this.#erase(vault));
    this.#running = run.catch(() => {});
    return run;
  }

  /** What is left then has to wait for the next start. */
  async close(): Promise<void> {
    this.#end.abort();
    await this.#running;
  }

  async #erase({ vaultId, taskIds }: FormerVault): Promise<void> {
    const { signal } = this.#end;
    signal.throwIfAborted();
    const connections = this.#findConnections();
    // Where nothing can be recorded, nothing can be read either.
    if (!connections?.hasConnection(DATABASE)) return;
    const connect = (): QueryConnection => {
      signal.throwIfAborted();
      return connections.getConnection(DATABASE);
    };
    const vault = { vaultId, taskIds: JSON.stringify(taskIds) };
    await deleteEvents(connect, connect().all(EVENTS, vault));
    await writeWithoutStalling(connect, (connection) => connection.run(DELETE_OPERATIONS, vault));
    const { overwriteDeletedTexts } = await import(
      "../../../database/overwriting/overwrite-deleted-texts.ts"
    );
    await overwriteDeletedTexts(connections, signal);
  }
}
