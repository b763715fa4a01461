/*
 * Goes through the application's own databases one after the other and has worker threads rewrite
 * those whose file head lacks the current mark. For each, texts that should not have been kept are
 * taken out first, then the text indexes are cleaned, and last the whole file is written anew,
 * which sets the mark. As the mark comes last, a database left halfway is taken up again by a
 * later run. Stopping shares an abort signal and the running promise with that loop.
 */
import { existsSync, statSync } from "node:fs";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { measureFreeBytes } from "../../libs/measure-free-bytes.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import { whileWriting } from "../long-writes.ts";
import { REBUILD_ROOM_FACTOR } from "../rebuild-room.ts";
import { isRenewed } from "./is-renewed.ts";
import { overwriteInThread } from "./overwrite-in-thread.ts";
import { OWN_DATABASES } from "./overwritten-databases.ts";

/** For whatever else is written meanwhile. */
const SPARED_BYTES = 200_000_000;

const logger = OTelLoggerFactory.getLogger("kestrune.database.overwriting");

/**
 * Writes the application's own databases anew, each once: earlier versions left in their files what was deleted. What was
 * interrupted, or had no room, is made up for at the next start.
 */
export class DatabaseRenewal {
  readonly #connections: Pick<ConnectionManager, "locateDatabase">;
  readonly #listChangingActions: () => Promise<readonly string[]>;
  readonly #measureFreeBytes: (path: string) => number;
  /**
   * Already resolved, so that stop() also returns when nothing was ever run.
   */
  #running: Promise<void> = Promise.resolve();
  readonly #end = new AbortController();

  constructor(
    connections: Pick<ConnectionManager, "locateDatabase">,
    listChangingActions: () => Promise<readonly string[]>,
    measureFree: (path: string) => number = measureFreeBytes,
  ) {
    this.#connections = connections;
    this.#listChangingActions = listChangingActions;
    this.#measureFreeBytes = measureFree;
  }

  /** Never fails. */
  run(): Promise<void> {
    this.#running = this.#renewAll();
    return this.#running;
  }

  /** To be waited for before databases close: one may be in work. */
  async stop(): Promise<void> {
    // Aborts before it waits, so that the loop ends at its next check instead of going through all
    // databases.
    this.#end.abort();
    await this.#running;
  }

  async #renewAll(): Promise<void> {
    for (const database of OWN_DATABASES) {
      if (this.#end.signal.aborted) return;
      try {
        // Caught for each database, so that one that fails doesn't keep the others from their
        // turn.
        await this.#renew(this.#connections.locateDatabase(database));
      } catch (error) {
        logger.warn("Deleted texts may be left in a database until the next start", { database, error });
      }
    }
  }

  async #renew(databasePath: string): Promise<void> {
    // The order matters: reading the mark opens the file, which throws if there is none.
    if (!existsSync(databasePath) || isRenewed(databasePath)) return;
    const changingActions = await this.#listChangingActions();
    await overwriteInThread([{ databasePath, work: "former", changingActions }], this.#end.signal);
    // The work before may have set the mark itself, if an earlier version had renewed the file and
    // no texts were found.
    if (isRenewed(databasePath)) return;
    const neededBytes = REBUILD_ROOM_FACTOR * statSync(databasePath).size + SPARED_BYTES;
    const freeBytes = this.#measureFreeBytes(databasePath);
    if (freeBytes < neededBytes) {
      logger.warn("There is no room to write a database anew", { databasePath, neededBytes, freeBytes });
      return;
    }
    // Gets no signal, so it runs to its end even while stop() waits; the check below then skips
    // the longer rewriting.
    await overwriteInThread([{ databasePath, work: "texts" }]);
    if (this.#end.signal.aborted) return;
    await whileWriting(databasePath, { work: "tidying" }, () =>
      overwriteInThread([{ databasePath, work: "file" }]),
    );
    logger.info("A database was written anew", { databasePath });
  }
}
