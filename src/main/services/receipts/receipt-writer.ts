import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { isFileFault } from "../../database/connection/file-fault.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import type { ReplaceableDatabase } from "../../database/replaceable-database.ts";
import { messageOf } from "../../libs/message-of.ts";

export type ReceiptDatabase = Pick<ReplaceableDatabase, "connect" | "needsReplacement" | "replaceInUse">;

interface ReceiptWrite {
  /** All of it is kept, or nothing. */
  readonly work: (connection: QueryConnection) => void;
  readonly afterwards?: () => void;
}

const RETRY_MS = 100;
const LAST_WAIT_MS = 5_000;
/** Only reached when nothing could be written for very long. */
const MAX_WAITING_WRITES = 10_000;

/**
 * Writes receipts in their order without holding up whoever acts: while another program locks the file or the disk is
 * full, they wait here.
 */
export class ReceiptWriter {
  readonly #database: ReceiptDatabase;
  readonly #logger: NamedLogger;
  #connection: QueryConnection | undefined;
  #waiting: ReceiptWrite[] = [];
  #retry: NodeJS.Timeout | undefined;
  #replacement: Promise<unknown> | undefined;

  constructor(database: ReceiptDatabase, logger: NamedLogger) {
    this.#database = database;
    this.#logger = logger;
  }

  /** Fails only for what can never be written. */
  write(write: ReceiptWrite): void {
    this.#flush();
    if (this.#waiting.length === 0 && !this.#replacement) {
      try {
        this.#attempt(write);
        return;
      } catch (error) {
        if (!isFileFault(error)) throw error;
        this.#logger.warn("Receipts wait until their database can be written", { error: messageOf(error) });
        this.replaceIfDamaged(error);
      }
    }
    if (this.#waiting.length >= MAX_WAITING_WRITES) throw new Error("Too many receipts wait to be written");
    this.#waiting.push(write);
    this.#scheduleRetry();
  }

  /** For an error that was met while reading, too. */
  replaceIfDamaged(error: unknown): void {
    if (this.#replacement || !this.#database.needsReplacement(error)) return;
    this.#replacement = this.#database
      .replaceInUse()
      .catch((failure) => this.#logger.error("The damaged receipts database stays", { error: failure }))
      .finally(() => {
        this.#replacement = undefined;
      });
  }

  /** Writes all that is left, for which it may wait a moment. To be called before the databases close. */
  async close(): Promise<void> {
    await this.#replacement;
    clearTimeout(this.#retry);
    if (this.#waiting.length > 0 && this.#connection?.raw.open) {
      this.#connection.raw.pragma(`busy_timeout = ${LAST_WAIT_MS}`);
    }
    this.#flush();
    clearTimeout(this.#retry);
    const count = this.#waiting.length;
    if (count > 0) this.#logger.error("Receipts are lost: their database could not be written", { count });
  }

  #flush(): void {
    while (this.#waiting.length > 0 && !this.#replacement) {
      try {
        this.#attempt(this.#waiting[0]!);
      } catch (error) {
        if (isFileFault(error)) {
          this.replaceIfDamaged(error);
          this.#scheduleRetry();
          return;
        }
        this.#logger.error("A receipt can't be written", { error });
      }
      this.#waiting.shift();
    }
  }

  #attempt({ work, afterwards }: ReceiptWrite): void {
    const connection = this.#database.connect();
    if (connection !== this.#connection) {
      this.#connection = connection;
      // It would wait seconds for another program's lock, and the whole application with it.
      connection.raw.pragma("busy_timeout = 0");
    }
    work(connection);
    afterwards?.();
  }

  #scheduleRetry(): void {
    clearTimeout(this.#retry);
    this.#retry = setTimeout(() => this.#flush(), RETRY_MS).unref();
  }
}
