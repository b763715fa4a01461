import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import { ApplicationStartError } from "./application-start-error.ts";
import { handOverLaunch, type Launch, LaunchInbox } from "./launch-inbox.ts";

const LOCK_FILE = "instance.lock";
const HOLDER_PATIENCE_MS = 10_000;
/** Whatever the closed application was at has to come to its end first. */
const ENDING_HOLDER_PATIENCE_MS = 120_000;
const RETRY_AFTER_MS = 50;

/**
 * One running application per user-data folder. The lock is SQLite's own on an empty file there: the system
 * frees it whenever the holder ends, however that happens, so a stale one can't exist.
 */
export class InstanceLock {
  readonly #lock: Database.Database;
  readonly #inbox: LaunchInbox | undefined;

  private constructor(lock: Database.Database, inbox: LaunchInbox | undefined) {
    this.#lock = lock;
    this.#inbox = inbox;
  }

  /**
   * Nothing when the application runs already; it has then been told of this launch. The holder hears of each
   * refused launch. One that is ending is waited for.
   */
  static async take(
    folder: string,
    launch: Launch,
    onRefusedLaunch: (launch: Launch) => void,
    logger: NamedLogger,
  ): Promise<InstanceLock | undefined> {
    const startedAt = performance.now();
    let isHolderEnding = false;
    for (;;) {
      const lock = lockFolder(folder);
      if (lock) return new InstanceLock(lock, await openInbox(folder, onRefusedLaunch, logger));
      const patienceMs = isHolderEnding ? ENDING_HOLDER_PATIENCE_MS : HOLDER_PATIENCE_MS;
      const patience = startedAt + patienceMs - performance.now();
      if (patience <= 0) throw new ApplicationStartError("folder-in-use", explainUse(folder, isHolderEnding));
      // A holder that is just starting, or at its very end, can't be reached: soon it can, or the lock is free.
      const answer = await handOverLaunch(folder, launch, patience);
      if (answer === "received") return undefined;
      isHolderEnding ||= answer === "ending";
      await sleep(RETRY_AFTER_MS);
    }
  }

  /** This application is about to end: who starts it again from now on gets a new one. */
  refuseLaunches(): void {
    this.#inbox?.refuseLaunches();
  }

  release(): void {
    this.#inbox?.close();
    this.#lock.close();
  }
}

function explainUse(folder: string, isHolderEnding: boolean): string {
  const data = `Kestrune's data in "${folder}"`;
  return isHolderEnding
    ? `${data} is still in use by the Kestrune that was closed before. Start again when that has ended.`
    : `${data} is in use, but no running Kestrune answers. End whatever uses that folder, then start again.`;
}

async function openInbox(
  folder: string,
  onLaunch: (launch: Launch) => void,
  logger: NamedLogger,
): Promise<LaunchInbox | undefined> {
  try {
    return await LaunchInbox.open(folder, onLaunch, logger);
  } catch (error) {
    logger.warn("Links opened while Kestrune runs won't reach it: there is no socket", { error });
    return undefined;
  }
}

function lockFolder(folder: string): Database.Database | undefined {
  let lock: Database.Database | undefined;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    lock = new Database(join(folder, LOCK_FILE), { timeout: 0 });
    // The change is never committed: it only proves that this folder can be written.
    lock.exec("BEGIN EXCLUSIVE; PRAGMA user_version = 1");
    return lock;
  } catch (error) {
    lock?.close();
    if (error instanceof Database.SqliteError && error.code.startsWith("SQLITE_BUSY")) return undefined;
    throw new ApplicationStartError(
      "folder-not-writable",
      `Kestrune keeps its data in "${folder}", but it can't write there. ` +
        "Check whom the folder belongs to, and whether the disk is full or read-only.",
      error,
    );
  }
}
