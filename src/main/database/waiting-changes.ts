import { setTimeout as wait } from "node:timers/promises";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { isSqliteBusyError } from "../core/retry/sqlite-busy-error.ts";
import { findLongWrite } from "./long-writes.ts";
import { tellWhoIsWaitedFor } from "./people-waiting.ts";

/** For other programs, and for threads that don't say what they do. Whoever says so is waited for to the end. */
const PATIENCE_MS = 15_000;
const RETRY_MS = 200;

const logger = OTelLoggerFactory.getLogger("kestrune.database.waiting");

/** The changes to one database that wait until others have written to it, in the order in which they came. */
class WaitingChanges {
  readonly #path: string;
  #last: Promise<unknown> = Promise.resolve();
  #count = 0;
  #isLocked = true;
  /** When the database was free, or it was known who locked it. */
  #explainedAt = performance.now();
  #nextTry = new AbortController();

  constructor(path: string) {
    this.#path = path;
  }

  get isEmpty(): boolean {
    return this.#count === 0;
  }

  /** For whoever has the database free now. */
  writeNow(): Promise<unknown> {
    this.#nextTry.abort();
    return this.#last;
  }

  async add<Result>(change: () => Result): Promise<Result> {
    const addedAt = performance.now();
    const written = this.#last.then(() => this.#writeOnceFree(change, addedAt));
    this.#last = written.catch(() => {});
    this.#count += 1;
    try {
      return await written;
    } finally {
      this.#count -= 1;
    }
  }

  async #writeOnceFree<Result>(change: () => Result, addedAt: number): Promise<Result> {
    while (true) {
      if (this.#isLocked) await this.#waitForOthers();
      try {
        const result = change();
        this.#isLocked = false;
        this.#explainedAt = performance.now();
        return result;
      } catch (error) {
        if (!isSqliteBusyError(error)) throw error;
        this.#isLocked = true;
        if (performance.now() - Math.max(addedAt, this.#explainedAt) < PATIENCE_MS) continue;
        logger.error("A change is given up: its database stays locked", { path: this.#path });
        throw error;
      }
    }
  }

  async #waitForOthers(): Promise<void> {
    const running = findLongWrite(this.#path);
    if (!running) return this.#waitForNextTry();
    await running.ended;
    this.#explainedAt = performance.now();
  }

  async #waitForNextTry(): Promise<void> {
    this.#nextTry = new AbortController();
    const { signal } = this.#nextTry;
    await wait(RETRY_MS, undefined, { signal }).catch(() => {});
  }
}

const byDatabase = new Map<string, WaitingChanges>();

export const doesAnyWait = (databasePath: string): boolean => byDatabase.has(databasePath);

/** Makes the change as soon as others let it, after those that wait already. */
export async function changeInTurn<Result>(databasePath: string, change: () => Result): Promise<Result> {
  const waiting = byDatabase.get(databasePath) ?? new WaitingChanges(databasePath);
  byDatabase.set(databasePath, waiting);
  const stopTelling = tellWhoIsWaitedFor(databasePath);
  try {
    return await waiting.add(change);
  } finally {
    stopTelling();
    if (waiting.isEmpty) byDatabase.delete(databasePath);
  }
}

/** For whoever closes the database, or writes to it step by step and lets others in between. */
export async function finishWaitingChanges(databasePath: string): Promise<void> {
  await byDatabase.get(databasePath)?.writeNow();
}
