import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { deleteEvents } from "../../event-store/delete-events.ts";
import type { DeletionNote } from "./deletion-notes.ts";

type FormerVault = Pick<DeletionNote, "vaultId" | "taskIds">;

const EVENTS_DATABASE = "eventstore.db";
const RECEIPTS_DATABASE = "agent-receipts.db";

// What the assistant did goes with its conversations, by whose events it is found.
const OF_VAULT = "vault_id = @vaultId AND type NOT GLOB 'agent.*'";
const OF_SCHEDULES = "json_extract(data, '$.taskId') IN (SELECT value FROM json_each(@taskIds))";

/** Logs name an import or export by itself, often without its vault. */
const OPERATIONS = `SELECT correlation FROM operations WHERE ${OF_VAULT}`;

const EVENTS = `
  SELECT seq FROM events WHERE ${OF_VAULT}
  UNION SELECT seq FROM events WHERE type GLOB 'schedule.*' AND ${OF_SCHEDULES}
  UNION SELECT seq FROM events WHERE type = 'vault.opened' AND json_extract(data, '$.vault.id') = @vaultId`;

const DELETE_OPERATIONS = `
  DELETE FROM operations WHERE (${OF_VAULT}) OR (type = 'schedule' AND ${OF_SCHEDULES})`;

/**
 * What the application has written down about what was done in vaults: its history, its receipts and its logs. All of them
 * name sources, and so this goes with a vault's records.
 */
export class VaultActivities {
  readonly #findConnections: () => DatabaseInfrastructure["connectionManager"] | undefined;
  readonly #logFolder: string;
  readonly #end = new AbortController();
  #running: Promise<void> = Promise.resolve();

  constructor(
    findConnections: () => DatabaseInfrastructure["connectionManager"] | undefined,
    logFolder: string,
  ) {
    this.#findConnections = findConnections;
    this.#logFolder = logFolder;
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
    if (!connections?.hasConnection(EVENTS_DATABASE)) return;
    const connectTo = (database: string) => (): QueryConnection => {
      signal.throwIfAborted();
      return connections.getConnection(database);
    };
    const connect = connectTo(EVENTS_DATABASE);
    const vault = { vaultId, taskIds: JSON.stringify(taskIds) };
    const operations = connect().all<{ correlation: string }>(OPERATIONS, vault);
    const ids = [vaultId, ...taskIds, ...operations.map(({ correlation }) => correlation)];
    const { strikeLogsInThread } = await import("../../../core/logging/strike-logs-in-thread.ts");
    await strikeLogsInThread({ folder: this.#logFolder, ids }, signal);
    await deleteEvents(connect, connect().all(EVENTS, vault));
    await writeWithoutStalling(connect, (connection) => connection.run(DELETE_OPERATIONS, vault));
    if (connections.hasConnection(RECEIPTS_DATABASE)) {
      const { eraseReceiptsOfVault } = await import("../../agent/forgetting/erase-receipts.ts");
      await eraseReceiptsOfVault(connectTo(RECEIPTS_DATABASE), vaultId, isReadingAction);
    }
    const { overwriteDeletedTexts } = await import(
      "../../../database/overwriting/overwrite-deleted-texts.ts"
    );
    await overwriteDeletedTexts(connections, signal);
  }
}

const isReadingAction = (actionId: string): boolean =>
  findService(ServiceTokens.ActionRegistry)?.get(actionId)?.sideEffectClass === "read";
