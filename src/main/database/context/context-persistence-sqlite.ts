/*
 * Stores each context as JSON text in the execution_contexts table, while credentials stay in the
 * inherited in-memory storage. Reads go through a set of prepared statements, writes through the
 * patient database, and both first pass a check that the persistence has not been released and
 * that the connection is open. The statements belong to one database handle and are prepared again
 * when the manager supplies another. Loading turns failures into undefined and a log entry,
 * whereas saving and the other methods let errors reach the caller.
 */
import type Database from "better-sqlite3";
import { z } from "zod";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import { PatientDatabase } from "../patient-database.ts";
import type { ContextPersistence, ContextStorageStats } from "./context-persistence.ts";
import { CredentialKeeper } from "./credential-keeper.ts";
import type { CredentialStorage } from "./credential-storage.ts";
import {
  type ActorType,
  type ExecutionContextState,
  ExecutionContextStateSchema,
} from "./execution-context-state.ts";
import { validState } from "./valid-state.ts";

const DATABASE = "actors.db";
/**
 * On a conflict over the owner the row takes the new id, state and update time. The column
 * created_at is left out of the update, so it keeps the time of the actor's first save.
 */
const INSERT = `INSERT INTO execution_contexts (id, owner_type, owner_id, state_json, created_at, updated_at)
  VALUES (?, ?, ?, ?, ?, ?)
  ON CONFLICT (owner_type, owner_id) DO UPDATE SET
    id = excluded.id, state_json = excluded.state_json, updated_at = excluded.updated_at`;
const UPDATE = "UPDATE execution_contexts SET state_json = ?, updated_at = ? WHERE id = ?";

/** Keeps the latest context of each actor in the database of actors, whose connection belongs to others. */
export class ContextPersistenceSQLite extends CredentialKeeper implements ContextPersistence {
  readonly #connections: ConnectionManager;
  readonly #actors: PatientDatabase;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.execution-context");
  /**
   * Undefined means released, and nothing sets it again after that.
   */
  #statements: Statements | undefined;

  constructor(connections: ConnectionManager, credentials?: CredentialStorage) {
    super(credentials);
    this.#connections = connections;
    this.#actors = new PatientDatabase(connections, DATABASE);
    // Preparing here makes construction fail at once when the connection is not open.
    this.#statements = prepareStatements(this.#database());
    this.#logger.debug("ContextPersistenceSQLite initialized");
  }

  loadExecutionContext(id: string): ExecutionContextState | undefined {
    try {
      // This runs inside the try, so a released persistence or an absent connection also yields
      // undefined here, while hasContext throws in the same situation.
      const text = this.#prepared().select.get(id)?.state_json;
      if (text === undefined) {
        this.#logger.debug("Context not found in database", { contextId: id });
        return undefined;
      }
      const { data: state, error } = ExecutionContextStateSchema.safeParse(JSON.parse(text));
      if (state) this.#logger.debug("Loaded context from database", { contextId: id });
      else {
        this.#logger.error("Invalid context data in database", {
          contextId: id,
          error: z.prettifyError(error),
        });
      }
      return state;
    } catch (error) {
      this.#logger.error("Failed to load context from database", { contextId: id, error });
      return undefined;
    }
  }

  /** An actor has one row: the context saved last takes the place of the one before. */
  saveExecutionContext(candidate: ExecutionContextState): void {
    const state = validState(candidate, "Invalid context state");
    const { id, type, actorId } = state;
    const text = JSON.stringify(state);
    const now = Date.now();
    this.#write((actors) => {
      // The update handles a context that is saved again. When it changes no row, the id is new,
      // and the insert either adds a row or takes over the one its actor already has. For example,
      // after context A of user-1 is stored, saving context B of user-1 changes 0 rows by id and
      // then replaces A, so A can no longer be loaded.
      const { changes } = actors.run(UPDATE, text, now, id);
      if (changes === 0) actors.run(INSERT, id, type, actorId, text, now, now);
    });
    this.#logger.debug("Saved context to database", {
      contextId: id,
      type,
      ownerType: type,
      ownerId: actorId,
      size: text.length,
    });
  }

  deleteContext(id: string): boolean {
    const sql = "DELETE FROM execution_contexts WHERE id = ?";
    const deleted = this.#write((actors) => actors.run(sql, id).changes > 0);
    if (deleted) this.#logger.debug("Deleted context from database", { contextId: id });
    return deleted;
  }

  listContextIds(): string[] {
    return this.#prepared().listIds.all();
  }

  hasContext(id: string): boolean {
    // The query yields 1 for a match and undefined for none, so the state text is never read.
    return this.#prepared().exists.get(id) !== undefined;
  }

  getContextsByType(ownerType: ActorType): string[] {
    // Ids come back with the latest saved first, as in the other list methods.
    return this.#prepared().idsOfType.all(ownerType);
  }

  getContextsByOwner(ownerType: ActorType, ownerId: string): string[] {
    return this.#prepared().idsOfOwner.all(ownerType, ownerId);
  }

  getStats(): ContextStorageStats {
    // An aggregate without grouping returns one row even for an empty table, so the result is
    // never undefined. The sum would be null there, which coalesce turns into 0.
    const { contextCount, totalSize } = this.#prepared().measure.get()!;
    return { contextCount, totalSize, credentialCount: this.credentials.count };
  }

  clearAll(): void {
    this.#write((actors) => actors.run("DELETE FROM execution_contexts"));
    // Credentials go after the rows, so they are kept if the deletion throws.
    this.credentials.clearAll();
    this.#logger.warn("Cleared all context data from database");
  }

  /** Must come before the connection closes: its file cannot be tidied up while statements refer to it. */
  releaseStatements(): void {
    this.#logger.debug("Releasing prepared statements");
    this.#statements = undefined;
    this.#logger.debug("Prepared statements released");
  }

  close(): void {
    this.#logger.warn(
      "ContextPersistenceSQLite.close() called but database connection is externally managed. This is a no-op. Close the database through the connection manager instead.",
    );
  }

  #database(): Database.Database {
    // Checked at each use as well as at construction, because the manager can drop the connection
    // in between.
    if (!this.#connections.hasConnection(DATABASE)) {
      throw new Error(
        `Database connection '${DATABASE}' not available. Ensure the connection is opened before use.`,
      );
    }
    return this.#actors.connection.raw;
  }

  #write<Result>(work: (actors: QueryConnection) => Result): Result {
    // Called only for its checks, since writes use none of the prepared statements. Without it,
    // saving would still be possible after the release.
    this.#prepared();
    return this.#actors.write(work);
  }

  #prepared(): Statements {
    if (!this.#statements) throw new Error("The context persistence has been released");
    const database = this.#database();
    // The connection manager may have opened the file anew.
    if (this.#statements.database !== database) this.#statements = prepareStatements(database);
    return this.#statements;
  }
}

type Statements = ReturnType<typeof prepareStatements>;

/**
 * The handle is returned along with its statements so that later calls can tell whether the set
 * still fits the current connection.
 */
function prepareStatements(database: Database.Database) {
  // The rowid settles the order of rows saved in the same millisecond: the one inserted later
  // comes first.
  const ids = (condition: string) =>
    `SELECT id FROM execution_contexts ${condition} ORDER BY updated_at DESC, rowid DESC`;
  return {
    database,
    select: database.prepare<[string], { state_json: string }>(
      "SELECT state_json FROM execution_contexts WHERE id = ?",
    ),
    exists: database
      .prepare<[string], number>("SELECT 1 FROM execution_contexts WHERE id = ? LIMIT 1")
      .pluck(),
    measure: database.prepare<[], { contextCount: number; totalSize: number }>(
      `SELECT count(*) AS contextCount, coalesce(sum(length(state_json)), 0) AS totalSize
       FROM execution_contexts`,
    ),
    listIds: database.prepare<[], string>(ids("")).pluck(),
    idsOfType: database.prepare<[string], string>(ids("WHERE owner_type = ?")).pluck(),
    idsOfOwner: database
      .prepare<[string, string], string>(ids("WHERE owner_type = ? AND owner_id = ?"))
      .pluck(),
  };
}
