import { existsSync, statSync } from "node:fs";
import { basename } from "node:path";
import type { CentralEventBus } from "../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { announceReplacedDatabase } from "./announce-replaced-database.ts";
import { bringBackDatabase, findNewerSetAsideDatabase } from "./bring-back-newer-database.ts";
import { isDamagedFileError } from "./connection/file-fault.ts";
import type { QueryConnection } from "./connection/query-connection.ts";
import { ForeignFileError } from "./connection/refuse-foreign-file.ts";
import type { DatabaseInfrastructure } from "./database-infrastructure.ts";
import type { MigrationResult } from "./migration/migration-manager.ts";
import { beginReplacement, listSetAsideDatabases, replaceDatabase } from "./set-aside-database.ts";

export interface ReplaceableDatabaseOptions {
  readonly database: string;
  readonly schemaType: string;
  /** What it holds, as the beginning of a sentence: "The history of activities". */
  readonly content: string;
}

const DAMAGED = "was damaged";

const logger = OTelLoggerFactory.getLogger("kestrune.database.replaceable");

/**
 * An application database that only tells of the past. Where its file can't be used any more, it is set aside, the user
 * is told and a new one takes its place.
 */
export class ReplaceableDatabase {
  readonly #infrastructure: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">;
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #options: ReplaceableDatabaseOptions;
  /** A disk that spoils the new file too would otherwise be filled with one after the other. */
  #wasReplacedInUse = false;

  constructor(
    infrastructure: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">,
    eventBus: Pick<CentralEventBus, "publish">,
    options: ReplaceableDatabaseOptions,
  ) {
    this.#infrastructure = infrastructure;
    this.#eventBus = eventBus;
    this.#options = options;
  }

  /** The connection to the database in its newest form. */
  async open(): Promise<QueryConnection> {
    if (this.#isEmptyFile()) return this.#replace("was empty");
    const wasReplacedBefore = existsSync(this.#path) && listSetAsideDatabases(this.#path).length > 0;
    if (wasReplacedBefore) await this.#bringBackNewer();
    const result = await this.#migrate(this.#options.database);
    const fault = this.#findFault(result);
    if (fault) return this.#replace(fault);
    if (!result.success) throw new Error(result.error, { cause: result.cause });
    return this.connect();
  }

  /** To be called anew for each use. */
  connect(): QueryConnection {
    return this.#infrastructure.connectionManager.getConnection(this.#options.database);
  }

  /** Whether an error that was met in use tells that only a new file helps, and there may be one. */
  needsReplacement(error: unknown): boolean {
    return !this.#wasReplacedInUse && isDamagedFileError(error);
  }

  async replaceInUse(): Promise<QueryConnection> {
    this.#wasReplacedInUse = true;
    return this.#replace(DAMAGED);
  }

  get #path(): string {
    return this.#infrastructure.connectionManager.getDatabasePath(this.#options.database);
  }

  // SQLite gives a new file its first page before anything else can happen to it.
  #isEmptyFile(): boolean {
    return existsSync(this.#path) && statSync(this.#path).size === 0;
  }

  // Whoever used an older version for a while finds again what was there before, together with what came since.
  async #bringBackNewer(): Promise<void> {
    const { connectionManager, migrationManager } = this.#infrastructure;
    const { database, schemaType } = this.#options;
    const latestVersion = migrationManager.getLatestVersion(schemaType);
    try {
      for (;;) {
        const version = await migrationManager.getSchemaVersion(database);
        const setAside = findNewerSetAsideDatabase(this.#path, version, latestVersion);
        if (!setAside) return;
        connectionManager.refreshConnection(database);
        const keptPath = bringBackDatabase(this.#path, setAside);
        logger.info("A database that an older version had set aside is used again", { database, keptPath });
      }
    } catch (error) {
      logger.warn("What an older version may have set aside was not brought back", { database, error });
    }
  }

  #migrate(database: string): Promise<MigrationResult> {
    return this.#infrastructure.migrationManager.migrate(database, this.#options.schemaType);
  }

  #findFault({ success, currentVersion, cause }: MigrationResult): string | undefined {
    const { migrationManager } = this.#infrastructure;
    if (success) {
      const isNewer = currentVersion > migrationManager.getLatestVersion(this.#options.schemaType);
      return isNewer ? "came from a newer version of Kestrune" : undefined;
    }
    if (isDamagedFileError(cause)) return DAMAGED;
    const isForeign = cause instanceof Error && cause.cause instanceof ForeignFileError;
    return isForeign ? "was another program’s file" : undefined;
  }

  async #replace(fault: string): Promise<QueryConnection> {
    const { connectionManager } = this.#infrastructure;
    const { database, content } = this.#options;
    const replacement = beginReplacement(this.#path);
    const { success, error, cause } = await this.#migrate(basename(replacement));
    await connectionManager.closeConnection(basename(replacement));
    if (!success) throw new Error(error, { cause });
    connectionManager.refreshConnection(database);
    const summary = `${content} ${fault}. Kestrune has begun a new one and kept the old file.`;
    replaceDatabase(this.#path, replacement, (keptPath) => {
      logger.error("A database can't be used any more and is set aside", { database, fault, keptPath });
      announceReplacedDatabase(this.#eventBus, { database, keptPath, summary });
    });
    return this.connect();
  }
}
