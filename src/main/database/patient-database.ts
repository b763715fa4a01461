import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { isSqliteBusyError } from "../core/retry/sqlite-busy-error.ts";
import { messageOf } from "../libs/message-of.ts";
import type { ConnectionManager } from "./connection/connection-manager.ts";
import { isFileFault } from "./connection/file-fault.ts";
import { QueryConnection } from "./connection/query-connection.ts";
import { withBusyTimeout } from "./with-busy-timeout.ts";

type Write = (connection: QueryConnection) => unknown;

const LONGEST_STALL_MS = 20;
const RETRY_MS = 200;
/** At the end of the application, when nobody looks at the window any more. */
const LAST_WAIT_MS = 5_000;
/** Where a file's header says that it has a log, which nothing in memory can have. */
const LOG_MARKS = [18, 19];
const WITHOUT_LOG = 1;

const logger = OTelLoggerFactory.getLogger("kestrune.database.patient");

/**
 * A small database of the main thread whose users can't wait for a promise. While another program locks the file, they
 * read and write a copy in memory; what they wrote is done again in the file as soon as that is free.
 */
export class PatientDatabase {
  readonly #connections: Pick<ConnectionManager, "getConnection">;
  readonly #database: string;
  #copy: QueryConnection | undefined;
  #waiting: Write[] = [];
  #retry: NodeJS.Timeout | undefined;

  constructor(
    connections: Pick<ConnectionManager, "getConnection" | "getDatabasePath" | "beforeClosing">,
    database: string,
  ) {
    this.#connections = connections;
    this.#database = database;
    const path = connections.getDatabasePath(database);
    connections.beforeClosing(async (closing) => {
      if (closing === path) this.finish();
    });
  }

  /** For reading, and to be asked for anew each time. */
  get connection(): QueryConnection {
    return this.#copy ?? this.#connections.getConnection(this.#database);
  }

  /** All of it or nothing. The work may be done twice, so it changes nothing but the database. */
  write<Result>(work: (connection: QueryConnection) => Result): Result {
    if (!this.#copy) {
      try {
        return this.#writeToFile(work, LONGEST_STALL_MS);
      } catch (error) {
        if (!isSqliteBusyError(error)) throw error;
        logger.warn("A database is locked; changes wait in memory", { database: this.#database });
        this.#copy = copyInMemory(this.connection);
      }
    }
    const copy = this.#copy;
    const result = copy.transaction(() => work(copy));
    this.#waiting.push(work);
    this.#scheduleRetry();
    return result;
  }

  /** Writes what still waits, for which it holds up everything for some seconds if it must. */
  finish(): void {
    this.#flush(LAST_WAIT_MS);
    clearTimeout(this.#retry);
    const count = this.#waiting.length;
    if (count === 0) return;
    logger.error("Changes are lost: their database stayed locked", { database: this.#database, count });
    this.#forgetCopy();
  }

  #flush(patienceMs: number): void {
    while (this.#waiting.length > 0) {
      try {
        this.#writeToFile(this.#waiting[0]!, patienceMs);
      } catch (error) {
        if (isFileFault(error)) {
          this.#scheduleRetry();
          return;
        }
        logger.error("A change can't be written", { database: this.#database, error: messageOf(error) });
      }
      this.#waiting.shift();
    }
    this.#forgetCopy();
  }

  #writeToFile<Result>(work: (connection: QueryConnection) => Result, patienceMs: number): Result {
    const connection = this.#connections.getConnection(this.#database);
    return withBusyTimeout(connection.raw, patienceMs, () => connection.transaction(() => work(connection)));
  }

  #forgetCopy(): void {
    this.#waiting = [];
    this.#copy?.raw.close();
    this.#copy = undefined;
  }

  #scheduleRetry(): void {
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => this.#flush(LONGEST_STALL_MS), RETRY_MS).unref();
  }
}

function copyInMemory({ raw }: QueryConnection): QueryConnection {
  const bytes = raw.serialize();
  for (const position of LOG_MARKS) bytes[position] = WITHOUT_LOG;
  return new QueryConnection(new Database(bytes));
}
