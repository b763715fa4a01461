/*
 * Keeps encrypted blobs and their metadata in one SQLite table, and replaces the database file
 * when it proves damaged. The queries for single scopes and for lists go through `#read` or
 * `#change` into `#work`, which opens the file if need be, runs the query and, on a damaged-file
 * error, swaps in a refilled file and runs the query again. Opening has the same repair, and both
 * share `#wasReplaced`, so an instance that has replaced the file once doesn't do it again. Blobs
 * are stored and returned as they come: encrypting and decrypting is up to the caller.
 */
import { existsSync, statSync } from "node:fs";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { announceReplacedDatabase } from "../../database/announce-replaced-database.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { isDamagedFileError } from "../../database/connection/file-fault.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { PatientDatabase } from "../../database/patient-database.ts";
import { refillDatabase } from "../../database/refill-database.ts";
import { errorTypeOf } from "../../libs/error-type-of.ts";
import { type LostSecrets, salvageSecrets } from "./salvage-secrets.ts";
import { getServiceFromScope, isOfSignInProgress, shownScope } from "./secret-scope.ts";

/** What is known of a stored secret without decrypting it. */
export interface SecretMetadata {
  readonly scope: string;
  readonly createdAt: Date;
  readonly updatedAt: Date;
  readonly expiresAt: Date | null;
  readonly type: string;
  readonly service: string;
}

/**
 * What is left out is stored as null, even if the scope had a value before, since a save replaces
 * the whole row.
 */
export interface SecretWriteOptions {
  readonly expiresAt?: Date | null;
  readonly type?: string;
  readonly service?: string;
}

interface SecretRow {
  readonly scope: string;
  /** Seconds since the epoch, like the other times. */
  readonly created_at: number;
  readonly updated_at: number;
  readonly expires_at: number | null;
  readonly type: string | null;
  readonly service: string | null;
}

const DATABASE = "secrets.db";
/**
 * Leaves out `data`, so reading metadata never loads an encrypted blob. The names must match the
 * fields of `SecretRow`.
 */
const METADATA_COLUMNS = "scope, created_at, updated_at, expires_at, type, service";

/**
 * Runs at every opening, so each statement has to do nothing when its table or index is already
 * there. For the same reason a column added here would not reach a file that already has the
 * table.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS secrets (
    scope TEXT PRIMARY KEY,
    data BLOB NOT NULL,
    created_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now')),
    updated_at INTEGER NOT NULL DEFAULT (strftime('%s', 'now')),
    expires_at INTEGER,
    type TEXT,
    service TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_secrets_scope ON secrets (scope);
  CREATE INDEX IF NOT EXISTS idx_secrets_type ON secrets (type);
  CREATE INDEX IF NOT EXISTS idx_secrets_service ON secrets (service);
  CREATE INDEX IF NOT EXISTS idx_secrets_expires_at ON secrets (expires_at);
`;

/** Keeps encrypted secrets by their scope, in a database that is opened at first use. */
export class SecretRepository {
  readonly serviceName = "SecretRepository";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.secrets.repository");
  /**
   * Tells whether the file is open and gives `close` something to close. The queries themselves go
   * through `#database`.
   */
  #connection: QueryConnection | undefined;
  /**
   * Made at the first query and kept through `close` and a replacement, as it is given the manager
   * and the file's name instead of one connection.
   */
  #database: PatientDatabase | undefined;
  /** A disk that spoils the new file too would otherwise be filled with one after the other. */
  #wasReplaced = false;

  constructor() {
    this.#logger.info("SecretRepository initialized without opening secrets.db");
  }

  /**
   * Calls made directly on this connection bypass `#work`, so they get neither its repair and
   * second try nor its error message.
   */
  get db(): QueryConnection {
    return this.#openIfClosed();
  }

  ensureSchema(connection: QueryConnection): void {
    connection.raw.exec(SCHEMA);
  }

  /**
   * The scope is the primary key, so a second save under it replaces the first. Times are whole
   * seconds: an expiry at 1700000000999 ms is stored as 1700000000.
   */
  save(scope: string, data: Uint8Array, options: SecretWriteOptions = {}): void {
    const { expiresAt, type = null, service = null } = options;
    this.#change(`Failed to save secret for scope: ${shownScope(scope)}`, (db) =>
      db.run(
        `INSERT OR REPLACE INTO secrets (scope, data, updated_at, expires_at, type, service)
         VALUES (?, ?, strftime('%s', 'now'), ?, ?, ?)`,
        scope,
        data,
        expiresAt ? Math.trunc(expiresAt.getTime() / 1000) : null,
        type,
        service,
      ),
    );
    this.#logger.debug(`Secret saved for scope: ${shownScope(scope)}`);
  }

  /**
   * Null means that there is no such row. A read that fails throws instead, so the two can be told
   * apart.
   */
  fetch(scope: string): Uint8Array | null {
    const row = this.#read(`Failed to fetch secret for scope: ${shownScope(scope)}`, (db) =>
      db.get<{ data: Uint8Array }>("SELECT data FROM secrets WHERE scope = ?", scope),
    );
    this.#logger.debug(
      row
        ? `Secret retrieved for scope: ${shownScope(scope)}`
        : `No secret found for scope: ${shownScope(scope)}`,
    );
    return row?.data ?? null;
  }

  getMetadata(scope: string): SecretMetadata | null {
    const row = this.#read(`Failed to fetch metadata for scope: ${shownScope(scope)}`, (db) =>
      db.get<SecretRow>(`SELECT ${METADATA_COLUMNS} FROM secrets WHERE scope = ?`, scope),
    );
    this.#logger.debug(
      row
        ? `Metadata retrieved for scope: ${shownScope(scope)}`
        : `No metadata found for scope: ${shownScope(scope)}`,
    );
    return row ? toMetadata(row) : null;
  }

  exists(scope: string): boolean {
    return this.#read(
      `Failed to check existence of secret for scope: ${shownScope(scope)}`,
      (db) => db.get("SELECT 1 FROM secrets WHERE scope = ?", scope) !== undefined,
    );
  }

  /**
   * The count of removed rows gives the answer without a lookup beforehand: 1 for a stored scope,
   * 0 for an unknown one.
   */
  delete(scope: string): boolean {
    const deleted = this.#change(
      `Failed to delete secret for scope: ${shownScope(scope)}`,
      (db) => db.run("DELETE FROM secrets WHERE scope = ?", scope).changes > 0,
    );
    this.#logger.debug(
      deleted
        ? `Secret deleted for scope: ${shownScope(scope)}`
        : `No secret found to delete for scope: ${shownScope(scope)}`,
    );
    return deleted;
  }

  listScopes(): string[] {
    return this.#read("Failed to list secret scopes", (db) =>
      db.all<{ scope: string }>("SELECT scope FROM secrets ORDER BY scope").map(({ scope }) => scope),
    );
  }

  listMetadata(): SecretMetadata[] {
    return this.#read("Failed to list secret metadata", (db) =>
      db.all<SecretRow>(`SELECT ${METADATA_COLUMNS} FROM secrets ORDER BY scope`).map(toMetadata),
    );
  }

  /**
   * Does nothing before the first opening. A failure is logged and not thrown, and the repository
   * can be used again afterwards.
   */
  close(): void {
    const connection = this.#connection;
    if (!connection) return;
    // Cleared before anything can fail, so the next use opens the file anew even if closing breaks
    // off halfway.
    this.#connection = undefined;
    try {
      this.#database?.finish();
      connection.raw.close();
      // Else the next use would be handed the closed connection.
      connectionManager().refreshConnection(DATABASE);
      this.#logger.info("Secrets database connection closed");
    } catch (error) {
      this.#logFailure("Failed to close secrets database connection", error);
    }
  }

  #openIfClosed(): QueryConnection {
    // Clearing the user's data closes every connection to the file, this one too.
    if (!this.#connection?.raw.open) this.#connection = this.#openSound();
    return this.#connection;
  }

  #openSound(): QueryConnection {
    // An existing file of zero bytes counts as damaged before it is opened, because SQLite would
    // accept it as a new database and the loss would go untold. A missing file is no loss and is
    // simply opened.
    const path = connectionManager().getDatabasePath(DATABASE);
    // SQLite gives a new file its first page before anything else can happen to it.
    const isEmpty = existsSync(path) && statSync(path).size === 0;
    try {
      return isEmpty && !this.#wasReplaced ? this.#replace() : this.#open();
    } catch (error) {
      // After one replacement a damaged file is an error like any other and goes up to the caller.
      if (this.#wasReplaced || !isDamagedFileError(error)) throw error;
      return this.#replace();
    }
  }

  /** Goes on with a new file and whatever can still be read, and tells which keys must be entered again. */
  #replace(): QueryConnection {
    // The manager must let go of its connection to the damaged file first, or `#open` below could
    // be handed that one.
    connectionManager().refreshConnection(DATABASE);
    const path = connectionManager().getDatabasePath(DATABASE);
    // Assumes the worst until `salvageSecrets` has returned: no scope is known by name, but some
    // may be missing.
    let lost: LostSecrets = { scopes: [], mayHaveMore: true };
    const fill = (replacement: QueryConnection) => {
      this.ensureSchema(replacement);
      lost = salvageSecrets(path, replacement);
    };
    refillDatabase(path, fill, (keptPath) => this.#tellLoss(keptPath, lost));
    // Set before `#open`, so damage in the new file too ends in an error and not in another
    // replacement.
    this.#wasReplaced = true;
    return this.#open();
  }

  #tellLoss(keptPath: string, lost: LostSecrets): void {
    this.#logger.error("The damaged secrets database is set aside", {
      keptPath,
      lost: lost.scopes.map(shownScope),
      mayHaveMore: lost.mayHaveMore,
    });
    announceReplacedDatabase(DIContainer.getInstance().resolve(ServiceTokens.CentralEventBus), {
      database: DATABASE,
      keptPath,
      summary: tellLoss(lost),
    });
  }

  #open(): QueryConnection {
    const connection = connectionManager().getConnection(DATABASE);
    this.ensureSchema(connection);
    this.#logger.info("SecretRepository opened secrets.db successfully");
    return connection;
  }

  #read<Result>(failure: string, read: (db: QueryConnection) => Result): Result {
    return this.#work(failure, (database) => read(database.connection));
  }

  #change<Result>(failure: string, write: (db: QueryConnection) => Result): Result {
    return this.#work(failure, (database) => database.write(write));
  }

  /**
   * Calls itself again after a replacement. That ends after one repeat, since `#replace` has set
   * `#wasReplaced` by then and a second damaged-file error falls through to the log and the throw.
   */
  #work<Result>(failure: string, work: (database: PatientDatabase) => Result): Result {
    // Outside the `try`, so an error from opening reaches the caller as it is, without the
    // `failure` text.
    this.#openIfClosed();
    this.#database ??= new PatientDatabase(connectionManager(), DATABASE);
    try {
      return work(this.#database);
    } catch (error) {
      if (!this.#wasReplaced && isDamagedFileError(error)) {
        this.#connection = this.#replace();
        return this.#work(failure, work);
      }
      this.#logFailure(failure, error);
      throw new Error(failure);
    }
  }

  /**
   * Of the error only its type is logged. The `scope` here is the name of this service, not that
   * of a secret.
   */
  #logFailure(failure: string, error: unknown): void {
    this.#logger.error(failure, { scope: this.serviceName, errorType: errorTypeOf(error) });
  }
}

/**
 * Resolved at each call, so a repository can be constructed before the database infrastructure is
 * bound.
 */
function connectionManager(): ConnectionManager {
  return DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra).connectionManager;
}

/**
 * Losing "api-token:openai" and "api-token:xai" for certain gives "Enter these again: openai,
 * xai." between the two fixed sentences. The set names a service once even if several of its
 * scopes are lost, and sign-ins in progress are left out because nobody can enter them.
 */
function tellLoss({ scopes, mayHaveMore }: LostSecrets): string {
  const services = [
    ...new Set(scopes.filter((scope) => !isOfSignInProgress(scope)).map(getServiceFromScope)),
  ];
  // False when there is no service to name. The filter below drops it, or the sentence after `||`
  // takes its place.
  const named = services.length > 0 && `Enter these again: ${services.join(", ")}.`;
  const advice = mayHaveMore
    ? [named, "Where a key or a sign-in is missing, enter it again under Settings."]
    : [named || "All of them were saved into a new one."];
  return [
    "The file with your keys and sign-ins was damaged.",
    ...advice.filter(Boolean),
    "Kestrune has kept the old file.",
  ].join(" ");
}

/**
 * Turns seconds into the milliseconds that `Date` takes. A type or service that is null or empty
 * reads as "unknown".
 */
function toMetadata(row: SecretRow): SecretMetadata {
  return {
    scope: row.scope,
    createdAt: new Date(row.created_at * 1000),
    updatedAt: new Date(row.updated_at * 1000),
    expiresAt: row.expires_at ? new Date(row.expires_at * 1000) : null,
    type: row.type || "unknown",
    service: row.service || "unknown",
  };
}
