import { setImmediate as letOthersWork, setTimeout as sleep } from "node:timers/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { overwriteDeletedTexts } from "../../../database/overwriting/overwrite-deleted-texts.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { SQLiteJobStore } from "../jobs/sqlite-job-store.ts";
import { listCopiedThreads } from "../memory/copies/list-copied-threads.ts";
import {
  type ForgottenThread,
  isRemembered,
  listForgotten,
  noteRuns,
  strikeForgotten,
} from "../memory/threads/forgotten-threads.ts";
import { ThreadManager } from "../memory/threads/thread-manager.ts";
import { eraseEvents, listRunsInEvents } from "./erase-events.ts";
import { eraseReceipts, type OutsideRun, type ReadingCheck } from "./erase-receipts.ts";

type ForgettingJobs = Pick<SQLiteJobStore, "listForgottenRuns" | "forgetThread">;

export interface ConversationTracesParts {
  readonly openMemory: () => Promise<QueryConnection>;
  readonly openJobStore: () => Promise<ForgettingJobs>;
  readonly connectionManager: Pick<
    DatabaseInfrastructure["connectionManager"],
    "hasConnection" | "getConnection" | "getDatabasePath" | "locateDatabase"
  >;
  readonly isReading: ReadingCheck;
  readonly deleteFilesOfThread: (threadId: string) => Promise<void>;
}

const EVENTS = "eventstore.db";
const RECEIPTS = "agent-receipts.db";
/** A stopped answer has told its last words by then. */
const LAST_WORDS_MS = 15_000;
const LAST_WAIT_MS = 5_000;
const STEPS_AT_ONCE = 5;

const RUNS = "SELECT run_id AS id FROM agent_runs WHERE thread_id = ? AND started_at <= ?";

const isOutside = (run: string) =>
  `CASE WHEN json_valid(${run}.budget_config) THEN ${run}.budget_config ->> '$.executionTargetType' END = 'external_runtime'`;

// Where two conversations were answered at once, nobody can tell what was done for which.
const OUTSIDE_RUNS = `
  SELECT agent_id AS agentId, unixepoch(started_at, 'subsec') * 1000 AS startedAt,
    unixepoch(completed_at, 'subsec') * 1000 AS completedAt
  FROM agent_runs AS run WHERE run_id IN (SELECT value FROM json_each(?)) AND ${isOutside("run")}
    AND NOT EXISTS (
      SELECT 1 FROM agent_runs AS other JOIN agent_threads ON agent_threads.id = other.thread_id
      WHERE other.agent_id = run.agent_id AND other.thread_id <> run.thread_id
        AND other.started_at <= run.completed_at AND other.completed_at >= run.started_at AND ${isOutside("other")})`;

const DELETE_STEPS = `
  DELETE FROM agent_steps WHERE rowid IN (
    SELECT rowid FROM agent_steps WHERE run_id IN (SELECT value FROM json_each(?)) LIMIT ${STEPS_AT_ONCE})`;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.forgetting");

/**
 * Deletes what deleted and cleared conversations have left outside of their messages: the steps of their runs, their jobs
 * and questions, the events, what receipts tell of their words, and their files, unless a copy can bring these back. It goes
 * on where it was interrupted, and does little at a time, so that nobody has to wait.
 */
export class ConversationTraces {
  readonly #parts: ConversationTracesParts;
  #running: Promise<void> = Promise.resolve();
  /** Has not begun yet. */
  #next: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isClosing = false;
  readonly #end = new AbortController();

  constructor(parts: ConversationTracesParts) {
    this.#parts = parts;
  }

  /** Never fails: what stays goes the next time. Conversations that are deleted one after the other go together. */
  erase(): Promise<void> {
    this.#next ??= this.#running.then(() => {
      this.#next = undefined;
      return this.#eraseAll();
    });
    this.#running = this.#next;
    return this.#next;
  }

  /** Whoever deletes something and quits wants it gone. What takes longer is made up for at the next start. */
  async close(): Promise<void> {
    this.#isClosing = true;
    if (this.#timer) void this.erase();
    clearTimeout(this.#timer);
    await Promise.race([this.#running, sleep(LAST_WAIT_MS, undefined, { ref: false })]);
    this.#end.abort();
    await this.#running;
  }

  async #eraseAll(): Promise<void> {
    try {
      const memory = await this.#parts.openMemory();
      const forgotten = listForgotten(memory);
      if (forgotten.length === 0) return;
      const copied = await listCopiedThreads(memory);
      const erased: ForgottenThread[] = [];
      for (const thread of forgotten) {
        if (this.#end.signal.aborted) return;
        const isErased = await this.#eraseThread(memory, thread, copied);
        if (isErased) erased.push(thread);
        await letOthersWork();
      }
      // It takes as long for many conversations as for one. Until then, their notes stay: the words can still be read.
      const isDue = erased.length > 0 || (this.#isClosing && forgotten.length > 0);
      if (isDue) await overwriteDeletedTexts(this.#parts.connectionManager, this.#end.signal);
      for (const thread of erased) {
        await writeWithoutStalling(
          () => memory,
          (connection) => strikeForgotten(connection, thread),
        );
      }
      if (erased.length < forgotten.length) this.#lookAgain();
    } catch (error) {
      logger.warn("Something may be left of former conversations", { error: messageOf(error) });
    }
  }

  /** Whether nothing is left, and nothing can follow. */
  async #eraseThread(
    memory: QueryConnection,
    thread: ForgottenThread,
    copied: ReadonlySet<string>,
  ): Promise<boolean> {
    const write = (work: (connection: QueryConnection) => void) => writeWithoutStalling(() => memory, work);
    try {
      const jobStore = await this.#parts.openJobStore();
      const known = { ...thread, runIds: this.#findRuns(memory, jobStore, thread) };
      await write((connection) => noteRuns(connection, known));
      if (known.runIds.length > 0) await new ThreadManager(memory).forgetNameOfCleared(thread.threadId);
      const isWhole = await this.#eraseTraces(memory, jobStore, known);
      const { threadId } = thread;
      if (!copied.has(threadId) && !isRemembered(memory, threadId)) {
        await this.#parts.deleteFilesOfThread(threadId);
      }
      return isWhole && Date.now() >= thread.forgottenAt + LAST_WORDS_MS;
    } catch (error) {
      const details = { threadId: thread.threadId, error: messageOf(error) };
      logger.warn("Something is left of a former conversation", details);
      return false;
    }
  }

  #findRuns(memory: QueryConnection, jobStore: ForgettingJobs, thread: ForgottenThread): string[] {
    const until = new Date(thread.forgottenAt).toISOString();
    const journaled = memory.all<{ id: string }>(RUNS, thread.threadId, until).map(({ id }) => id);
    const events = this.#find(EVENTS)?.();
    const told = events ? listRunsInEvents(events, thread) : [];
    return [...new Set([...thread.runIds, ...journaled, ...jobStore.listForgottenRuns(thread), ...told])];
  }

  /** Whether all databases could be reached. */
  async #eraseTraces(
    memory: QueryConnection,
    jobStore: ForgettingJobs,
    thread: ForgottenThread,
  ): Promise<boolean> {
    const runs = JSON.stringify(thread.runIds);
    await jobStore.forgetThread(thread);
    await this.#eraseSteps(memory, runs);
    const connectEvents = this.#find(EVENTS);
    const connectReceipts = this.#find(RECEIPTS);
    if (connectEvents) await eraseEvents(connectEvents, thread);
    if (connectReceipts) {
      const outsideRuns = memory.all<OutsideRun>(OUTSIDE_RUNS, runs);
      await eraseReceipts(connectReceipts, thread, { outsideRuns, isReading: this.#parts.isReading });
    }
    return Boolean(connectEvents && connectReceipts);
  }

  async #eraseSteps(memory: QueryConnection, runs: string): Promise<void> {
    const eraseSome = () =>
      writeWithoutStalling(
        () => memory,
        (connection) => connection.run(DELETE_STEPS, runs).changes,
      );
    while ((await eraseSome()) > 0) await letOthersWork();
  }

  #find(database: string): (() => QueryConnection) | undefined {
    const { connectionManager } = this.#parts;
    if (!connectionManager.hasConnection(database)) return undefined;
    return () => connectionManager.getConnection(database);
  }

  #lookAgain(): void {
    if (this.#isClosing) return;
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      void this.erase();
    }, LAST_WORDS_MS).unref();
  }
}
