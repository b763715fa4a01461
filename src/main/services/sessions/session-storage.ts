/*
 * Stores sessions, their searches, clicks and success signals, and a short-lived cache of results
 * in one SQLite database. The constructor opens the connection, and `initialize` must follow to
 * create the tables and start the hourly clean-up. Changes go through `write` of a
 * PatientDatabase, while reads use its connection, mostly by way of helper functions that take the
 * connection as an argument. A session's totals are raised in the same write as the search they
 * count. After `close` the storage can't be used again.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { QueryConnection } from "../../database/connection/query-connection.ts";
import { PatientDatabase } from "../../database/patient-database.ts";
import { messageOf } from "../../libs/message-of.ts";
import { IN_MEMORY, openSessionDatabase } from "./open-session-database.ts";
import {
  readEarlierSearches,
  readPopularSearches,
  readRecentSearches,
  removeSearches,
} from "./read-searches.ts";
import { findSession, readSessionHistory, readSessionStats } from "./read-sessions.ts";
import {
  DAY_MS,
  DEFAULT_RETENTION,
  type RemovedRows,
  removeExpiredResults,
  removeOldSessions,
  type SessionRetention,
} from "./remove-old-sessions.ts";
import { generateCacheKey, hashQuery, normalizeQuery, type SearchContext } from "./search-text.ts";
import type {
  EarlierSearches,
  ForgottenSearches,
  PopularSearch,
  RecentSearch,
  SearchSession,
  SessionHistory,
  SessionHistoryRequest,
  SessionStats,
} from "./session-records.ts";
import { SESSION_INDEXES, SESSION_SCHEMA_VERSION, SESSION_TABLES } from "./session-schema.ts";

const DEFAULT_FILE = "session.db";
const CLEANUP_INTERVAL_MS = 60 * 60 * 1000;
/**
 * Applies when the caller of `setCachedResults` gives no duration.
 */
const DEFAULT_CACHE_TTL_MS = 5 * 60 * 1000;

interface SessionStorageOptions {
  readonly url?: string;
  /** Gets the path under which a damaged file is kept. */
  readonly tellDamage?: ((keptPath: string) => void) | undefined;
}

/** Keeps what was searched for and when, on this computer only, and forgets it after some months. */
export class SessionStorage {
  readonly retention: SessionRetention = DEFAULT_RETENTION;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.session-storage");
  readonly #connection: QueryConnection;
  readonly #database: PatientDatabase;
  #cleanupTimer: NodeJS.Timeout | undefined;

  /** `url` is a path, which may follow "file:", or ":memory:". */
  constructor({ url = `file:${locate(DEFAULT_FILE)}`, tellDamage = () => {} }: SessionStorageOptions = {}) {
    // Only a leading "file:" is removed, so "file:/a/session.db" and "/a/session.db" mean the
    // same, and ":memory:" passes unchanged.
    const path = url.replace(/^file:/, "");
    this.#connection = new QueryConnection(openSessionDatabase(path, tellDamage));
    // Hands PatientDatabase the one connection opened above. The type parameter is only a cast and
    // checks nothing at run time.
    const own = {
      getConnection: <Tables>() => this.#connection as QueryConnection<Tables>,
      getDatabasePath: () => path,
      beforeClosing: () => () => {},
    };
    this.#database = new PatientDatabase(own, DEFAULT_FILE);
  }

  static createInMemory(): SessionStorage {
    return new SessionStorage({ url: IN_MEMORY });
  }

  /** The file lies among the application's databases. */
  static createLocal(
    fileName = DEFAULT_FILE,
    tellDamage?: SessionStorageOptions["tellDamage"],
  ): SessionStorage {
    return new SessionStorage({ url: `file:${locate(fileName)}`, tellDamage });
  }

  /**
   * Can be repeated: existing tables and indexes are left as they are. For the same reason, a
   * column changed in `SESSION_TABLES` doesn't reach a table that already exists. Tables come
   * first because an index needs its table.
   */
  async initialize(): Promise<void> {
    this.#database.write((db) => {
      for (const [name, columns] of Object.entries(SESSION_TABLES)) {
        db.run(`CREATE TABLE IF NOT EXISTS ${name} (${columns})`);
      }
      for (const [name, columns] of Object.entries(SESSION_INDEXES)) {
        db.run(`CREATE INDEX IF NOT EXISTS ${name} ON ${columns}`);
      }
      db.run(`PRAGMA user_version = ${SESSION_SCHEMA_VERSION}`);
    });
    // Without this, a second call would leave two timers running.
    clearInterval(this.#cleanupTimer);
    // The first clean-up comes after an hour, not at the start. `unref` keeps the timer from
    // holding the process open.
    this.#cleanupTimer = setInterval(() => this.#cleanUp(), CLEANUP_INTERVAL_MS).unref();
  }

  /**
   * The timer is stopped in any case, and a second call returns at the check. `finish` has its
   * turn while the connection is still open.
   */
  close(): void {
    clearInterval(this.#cleanupTimer);
    if (!this.#connection.raw.open) return;
    this.#database.finish();
    this.#connection.raw.close();
  }

  /**
   * Doesn't end other sessions, so several can be open at once; ending the former one is up to the
   * caller.
   */
  createSession(
    sessionType = "normal",
    userId?: string,
    metadata?: Readonly<Record<string, unknown>>,
  ): SearchSession {
    const id = randomUUID();
    const startedAt = Date.now();
    this.#database.write((db) =>
      db.run(
        "INSERT INTO sessions (id, started_at, user_id, session_type, metadata) VALUES (?, ?, ?, ?, ?)",
        id,
        startedAt,
        userId ?? null,
        sessionType,
        metadata ? JSON.stringify(metadata) : null,
      ),
    );
    // Built from the arguments without reading the row back, so it must keep the shape that
    // `findSession` gives. Absent fields are left out rather than set to undefined, and `metadata`
    // is the caller's own object.
    return {
      id,
      startedAt,
      endedAt: null,
      sessionType,
      totalSearches: 0,
      totalActions: 0,
      ...(userId !== undefined && { userId }),
      ...(metadata && { metadata }),
    };
  }

  /** Gives nothing when there is no such session. */
  endSession(sessionId: string): SearchSession | undefined {
    // An unknown id updates no row, and the read that follows then gives undefined. Ending a
    // session again moves its end to now.
    const now = Date.now();
    this.#database.write((db) => db.run("UPDATE sessions SET ended_at = ? WHERE id = ?", now, sessionId));
    return this.getSession(sessionId);
  }

  getSession(sessionId: string): SearchSession | undefined {
    return findSession(this.#database.connection, "id = ?", sessionId);
  }

  /** The latest open one. */
  getCurrentSession(userId?: string): SearchSession | undefined {
    // An empty `userId` counts as none and finds the latest open session of anyone.
    const { connection } = this.#database;
    return userId
      ? findSession(connection, "ended_at IS NULL AND user_id = ?", userId)
      : findSession(connection, "ended_at IS NULL");
  }

  getSessionHistory(request: SessionHistoryRequest = {}): SessionHistory {
    return readSessionHistory(this.#database.connection, request);
  }

  getSessionStats(daysBack = 30, userId?: string): SessionStats {
    return readSessionStats(this.#database.connection, Date.now() - daysBack * DAY_MS, userId);
  }

  /**
   * Adds to the totals rather than setting them, so the defaults of 0 change nothing.
   */
  updateSessionMetrics(sessionId: string, searches = 0, actions = 0): void {
    this.#database.write((db) => addToSession(db, sessionId, searches, actions));
  }

  /** Gives the id of the search. */
  addSearch(query: string, sessionId: string, context?: SearchContext, vaultId?: string): string {
    const id = randomUUID();
    const now = Date.now();
    // The text is kept twice: as typed, and normalized so that "Bread " and "bread" get the same
    // hash.
    const normalized = normalizeQuery(query);
    // Row and count belong in one write, so that `total_searches` keeps step with the searches
    // added. A context without a type is stored as "global".
    this.#database.write((db) => {
      db.run(
        `INSERT INTO searches (id, query, normalized_query, query_hash, timestamp, session_id, vault_id, context_type,
          context_id, search_type, result_count, displayed_count, has_results, execution_time_ms, cache_hit)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'standard', 0, 0, 0, 0, 0)`,
        id,
        query,
        normalized,
        hashQuery(normalized),
        now,
        sessionId,
        vaultId ?? null,
        context?.type || "global",
        context?.id ?? null,
      );
      addToSession(db, sessionId, 1, 0);
    });
    return id;
  }

  addClick(searchId: string, resultId: string, resultType: string, position: number): void {
    // The order must follow the column list in the statement below, as the values are bound by
    // position.
    const row = [randomUUID(), searchId, resultId, resultType, position, Date.now()];
    this.#database.write((db) =>
      db.run(
        `INSERT INTO search_clicks (id, search_id, result_id, result_type, result_position, clicked_at, click_type, bounced)
        VALUES (?, ?, ?, ?, ?, ?, 'standard', 0)`,
        ...row,
      ),
    );
  }

  addSuccessSignal(searchId: string, signalType: string, strength = 0.5): void {
    // `strength` stands here twice, for the signal's strength and for its confidence: by default
    // both are 0.5. A strength of 0 stays 0, because the default replaces only undefined.
    const row = [randomUUID(), searchId, signalType, strength, Date.now(), strength];
    this.#database.write((db) =>
      db.run(
        `INSERT INTO search_success (id, search_id, signal_type, signal_strength, signal_timestamp, inferred, confidence)
        VALUES (?, ?, ?, ?, ?, 1, ?)`,
        ...row,
      ),
    );
  }

  /** The latest first. */
  getRecentSearches(limit = 10, sessionId?: string, vaultId?: string): RecentSearch[] {
    // Wrapped in a function so that `#orNothing` can catch its error. With a vault a failed read
    // gives an empty list; without one the error reaches the caller.
    const read = () => readRecentSearches(this.#database.connection, limit, sessionId, vaultId);
    return vaultId ? this.#orNothing(read) : read();
  }

  /** The session that was searched in last comes first. */
  getEarlierSearches(vaultId: string, limit: number): EarlierSearches[] {
    return readEarlierSearches(this.#database.connection, vaultId, limit);
  }

  /** Answers how often they were searched for. */
  forgetSearches(forgotten: ForgottenSearches): number {
    // Counts rows, so a text searched for three times counts as three.
    return this.#database.write((db) => removeSearches(db, forgotten));
  }

  /** The most frequent first. */
  getPopularSearches(limit = 10, daysBack = 7, vaultId?: string): PopularSearch[] {
    const after = Date.now() - daysBack * DAY_MS;
    const read = () => readPopularSearches(this.#database.connection, limit, after, vaultId);
    return vaultId ? this.#orNothing(read) : read();
  }

  /** Gives nothing when none are known that still hold. */
  getCachedResults(query: string, context?: SearchContext): unknown[] | undefined {
    const key = generateCacheKey(query, context);
    const now = Date.now();
    // The end is inclusive: results stored at 12:00 for five minutes are still found at
    // 12:05:00.000, but not a millisecond later.
    const cached = this.#database.connection.get<{ results: string }>(
      "SELECT results FROM search_cache WHERE cache_key = ? AND expires_at >= ? AND is_valid = 1",
      key,
      now,
    );
    if (!cached) return undefined;
    // A hit is noted, but `expires_at` stays, so results go out of date however often they are
    // used.
    this.#database.write((db) =>
      db.run(
        "UPDATE search_cache SET last_accessed_at = ?, access_count = access_count + 1 WHERE cache_key = ?",
        now,
        key,
      ),
    );
    return JSON.parse(cached.results);
  }

  setCachedResults(
    query: string,
    results: readonly unknown[],
    context?: SearchContext,
    ttlMs = DEFAULT_CACHE_TTL_MS,
  ): void {
    // Turned into text once, for both the row and its size. The size is in UTF-8 bytes, not
    // characters: `["é"]` has 5 characters but takes 6 bytes.
    const json = JSON.stringify(results);
    const now = Date.now();
    const row = [
      randomUUID(),
      generateCacheKey(query, context),
      query,
      context?.type || "global",
      context?.id ?? null,
      json,
      results.length,
      now,
      now + ttlMs,
      now,
      Buffer.byteLength(json),
    ];
    // The `id` is new each time, so it is the same `cache_key` that makes a row replace the former
    // one. Its access count then begins at 1 again.
    this.#database.write((db) =>
      db.run(
        `INSERT OR REPLACE INTO search_cache (id, cache_key, query, context_type, context_id, results, total_count,
          created_at, expires_at, last_accessed_at, cache_size_bytes, access_count, is_valid)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, 1)`,
        ...row,
      ),
    );
  }

  /** Answers how many results were out of date. */
  cleanupCache(): number {
    const now = Date.now();
    return this.#database.write((db) => removeExpiredResults(db, now));
  }

  clearCache(): number {
    // Removes entries that still hold as well, and answers how many there were.
    return this.#database.write((db) => db.run("DELETE FROM search_cache").changes);
  }

  removeOldRows(): RemovedRows {
    // Passes on the way to write rather than a connection, which leaves it to `removeOldSessions`
    // how to divide its work into writes.
    return removeOldSessions((work) => this.#database.write(work), this.retention);
  }

  /**
   * Runs from a timer, where an uncaught error would by default end the Node process. If clearing
   * the cache fails, the old rows wait for the next hour.
   */
  #cleanUp(): void {
    try {
      this.cleanupCache();
      this.removeOldRows();
    } catch (error) {
      this.#logger.error("Error during periodic cleanup", { error });
    }
  }

  /**
   * Only for reads where an empty list is an acceptable answer: the caller can't tell a failure
   * from no searches, and the log alone shows the difference.
   */
  #orNothing<Row>(read: () => Row[]): Row[] {
    try {
      return read();
    } catch (error) {
      this.#logger.warn("The searches of a vault can't be read", { error: messageOf(error) });
      return [];
    }
  }
}

/**
 * As a default value this is evaluated only when no `url` is given, so a storage with its own path
 * never asks for the user's folder.
 */
function locate(fileName: string): string {
  return join(getCommonUserPath("database"), fileName);
}

/**
 * Takes the connection of the write under way, so `addSearch` can include it in its own. The
 * database does the sum, so no total has to be read first, and an unknown session changes nothing.
 */
function addToSession(db: QueryConnection, sessionId: string, searches: number, actions: number): void {
  db.run(
    "UPDATE sessions SET total_searches = total_searches + ?, total_actions = total_actions + ? WHERE id = ?",
    searches,
    actions,
    sessionId,
  );
}
