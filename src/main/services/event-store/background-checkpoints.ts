import type Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";

const WORKER = locateWorkerScript("checkpoint-worker.ts");
const CHECK_INTERVAL_MS = 250;
const CHANGES_PER_CHECKPOINT = 10_000;
const IDLE_TIMEOUT_MS = 10_000;
const DEFAULT_AUTOCHECKPOINT_PAGES = 1_000;
const KEPT_LOG_BYTES = 16 * 1024 * 1024;

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store.checkpoints");

/**
 * Takes the checkpoints of a busy database off its connection. They wait for the disk, and on the main thread the whole
 * application would wait with them.
 */
export class BackgroundCheckpoints {
  readonly #connection: Database.Database;
  readonly #countChanges: Database.Statement<[], number>;
  readonly #thread = new ThreadPool<string, void>({ filename: WORKER, idleTimeout: IDLE_TIMEOUT_MS });
  readonly #timer = setInterval(() => this.#checkpointIfDue(), CHECK_INTERVAL_MS).unref();
  #seenChanges = 0;
  #running: Promise<void> | undefined;

  constructor(connection: Database.Database) {
    this.#connection = connection;
    this.#countChanges = connection.prepare<[], number>("SELECT total_changes()").pluck();
    connection.pragma("wal_autocheckpoint = 0");
    connection.pragma(`journal_size_limit = ${KEPT_LOG_BYTES}`);
  }

  /** The log starts anew only if nobody writes for as long as this. */
  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  async stop(): Promise<void> {
    clearInterval(this.#timer);
    await this.#running;
    await this.#thread.destroy();
  }

  #checkpointIfDue(): void {
    if (this.#running || !this.#connection.open) return;
    const changes = this.#countChanges.get() ?? 0;
    if (changes - this.#seenChanges < CHANGES_PER_CHECKPOINT) return;
    this.#seenChanges = changes;
    this.#running = this.#thread
      .run(this.#connection.name)
      .catch((error) => this.#giveUp(error))
      .finally(() => {
        this.#running = undefined;
      });
  }

  // Better a short wait now and then than a log that grows without end.
  #giveUp(error: unknown): void {
    logger.warn("The event store is checkpointed on the main thread from now on", { error });
    clearInterval(this.#timer);
    if (this.#connection.open) {
      this.#connection.pragma(`wal_autocheckpoint = ${DEFAULT_AUTOCHECKPOINT_PAGES}`);
    }
  }
}
