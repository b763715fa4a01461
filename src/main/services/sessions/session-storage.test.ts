/*
 * These tests check SessionStorage against real SQLite files in temporary folders, with the clock
 * fixed at `START`. `openStorage` also opens a second connection to the same file, so a test can
 * look into tables for which the storage has no reading method. Most expected times are sums of
 * `START` and the advances made, so adding or moving an advance changes the results after it.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { generateCacheKey, hashQuery, normalizeQuery } from "./search-text.ts";
import { SessionStorage } from "./session-storage.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const START = Date.parse("2025-03-01T12:00:00Z");

// Vitest would run a function returned by `beforeEach` as its clean-up; `void` makes the hook
// return nothing.
beforeEach(() => void vi.useFakeTimers({ now: START }));
afterEach(() => void vi.useRealTimers());

async function openStorage() {
  // The "database" folder doesn't exist yet, so opening the storage has to create it.
  const path = join(tempFolder(), "database", "session.db");
  const storage = new SessionStorage({ url: `file:${path}` });
  await storage.initialize();
  const file = new Database(path);
  // Some tests have closed one or both already, so closing again must do no harm.
  onTestFinished(() => {
    storage.close();
    file.close();
  });
  const count = (table: string) => file.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  return { storage, file, count, path };
}

describe("sessions", () => {
  it("are kept, counted and listed", async () => {
    const { storage } = await openStorage();
    // With no sessions the average is 0, not null or NaN.
    expect(storage.getSessionStats()).toMatchObject({
      totalSessions: 0,
      averageSessionDuration: 0,
      sessionsByType: {},
    });
    const first = storage.createSession("normal", "ada", { from: "menu" });
    vi.advanceTimersByTime(MINUTE_MS);
    const second = storage.createSession("deep");
    storage.addSearch("bread", first.id);
    expect(storage.getCurrentSession()).toEqual(second);
    // The row is read again after the update, so it also holds the search counted since `first`
    // was returned.
    expect(storage.endSession(first.id)).toEqual({ ...first, endedAt: START + MINUTE_MS, totalSearches: 1 });
    expect(storage.endSession("nobody's")).toBeUndefined();
    expect(storage.getCurrentSession("ada")).toBeUndefined();

    // The limit cuts the list but not the total: one session of two.
    const { sessions, total } = storage.getSessionHistory({ limit: 1 });
    expect([sessions.map(({ id }) => id), total]).toEqual([[second.id], 2]);
    // The end date is inclusive, since the session began exactly at `START`.
    expect(storage.getSessionHistory({ userId: "ada", endDate: START }).total).toBe(1);
    // Only ended sessions count for the duration: one minute, where including the open one at 0
    // would give half. Searches are averaged over both sessions, 1 / 2 = 0.5.
    expect(storage.getSessionStats()).toEqual({
      totalSessions: 2,
      activeSessions: 1,
      averageSessionDuration: MINUTE_MS,
      averageSearchesPerSession: 0.5,
      averageActionsPerSession: 0,
      sessionsByType: { normal: 1, deep: 1 },
    });
  });

  it("go after months with all that belongs to them, unless they are open", async () => {
    const { storage, count } = await openStorage();
    const ended = storage.createSession();
    const open = storage.createSession();
    for (const { id } of [ended, open]) {
      const search = storage.addSearch("bread", id);
      storage.addClick(search, "12", "block", 0);
      storage.addSuccessSignal(search, "opened");
    }
    storage.endSession(ended.id);
    vi.setSystemTime(START + 80 * DAY_MS);
    // This search is 11 days old at the clean-up, so it outlives the session it belongs to.
    storage.addSearch("late", ended.id);
    // Setting the time moves the clock without running timers; the advance that follows makes the
    // hourly one fire.
    vi.setSystemTime(START + 91 * DAY_MS);
    // The clean-up comes by itself, every hour.
    vi.advanceTimersByTime(60 * MINUTE_MS);
    expect(storage.getSession(ended.id)).toBeUndefined();
    expect(storage.getSession(open.id)).toBeDefined();
    // The open session stays, but its old search goes with its click and signal. Only "late" is
    // left.
    expect(["searches", "search_clicks", "search_success"].map(count)).toEqual([1, 0, 0]);
    expect(storage.getRecentSearches().map(({ query }) => query)).toEqual(["late"]);
  });
});

it("lists the latest and the most frequent searches", async () => {
  const { storage } = await openStorage();
  const { id } = storage.createSession();
  for (const [query, vault] of [["bread"], ["Bread"], ["milk", "vault-1a"], ["bread", "vault-1a"]]) {
    vi.advanceTimersByTime(MINUTE_MS);
    storage.addSearch(query!, id, vault ? { type: "datastore", id: "7" } : undefined, vault);
  }
  expect(storage.getPopularSearches(1)).toEqual([{ query: "bread", count: 2 }]);
  expect(storage.getPopularSearches(10, 7, "vault-1a")).toHaveLength(2);
  // The clock advances before each insert, so the fourth search lies at `START` plus four minutes.
  expect(storage.getRecentSearches(1, id, "vault-1a")).toEqual([
    { query: "bread", context: { type: "datastore", id: "7" }, timestamp: START + 4 * MINUTE_MS },
  ]);
  expect(storage.getRecentSearches(10, "another")).toEqual([]);
});

it("knows results for some minutes, whatever the capitals and spaces", async () => {
  const { storage, file } = await openStorage();
  const context = { type: "datastore", id: "7" };
  storage.setCachedResults("Rye bread", [1, 2]);
  // Has the same key as the line before and replaces its results. The empty list is a known
  // answer, unlike `undefined`, which means that nothing is cached.
  storage.setCachedResults("rye  BREAD ", []);
  storage.setCachedResults("rye bread", ["in 7"], context);
  expect(storage.getCachedResults("rye bread")).toEqual([]);
  expect(storage.getCachedResults("rye bread", context)).toEqual(["in 7"]);
  // A context without an id leaves a trailing colon in the key, ":global:", which differs from the
  // ":global" used without a context.
  expect(storage.getCachedResults("rye bread", { type: "global" })).toBeUndefined();
  // Three writes left two rows. Each began at 1 and was hit once; the miss counted for neither.
  expect(file.prepare("SELECT access_count FROM search_cache").pluck().all()).toEqual([2, 2]);
  // At exactly five minutes an entry still holds, and one millisecond later it doesn't. The hits
  // before did not prolong it.
  vi.advanceTimersByTime(5 * MINUTE_MS);
  expect([storage.cleanupCache(), storage.getCachedResults("rye bread")]).toEqual([0, []]);
  vi.advanceTimersByTime(1);
  expect(storage.getCachedResults("rye bread")).toBeUndefined();
  expect([storage.cleanupCache(), storage.clearCache()]).toEqual([2, 0]);
});

it("makes the same of texts that differ only in capitals and spaces", () => {
  expect(normalizeQuery(" \tRye   Bread\n")).toBe("rye bread");
  expect(generateCacheKey("RYE bread", { type: "project" })).toBe(`${hashQuery("rye bread")}:project:`);
  expect(generateCacheKey("rye bread")).toBe(`${hashQuery("rye bread")}:global`);
});

it("begins anew when its file is damaged, and keeps that", async () => {
  const folder = join(tempFolder(), "database");
  mkdirSync(folder);
  const path = join(folder, "session.db");
  // The file needs content, because SQLite takes an empty one for a new database.
  writeFileSync(path, "This is no database. ".repeat(1000));
  const tellDamage = vi.fn();
  const storage = new SessionStorage({ url: path, tellDamage });
  await storage.initialize();
  storage.createSession();
  storage.close();
  storage.close();
  expect(tellDamage).toHaveBeenCalledExactlyOnceWith(expect.stringContaining("session.db.damaged-"));
  // Whoever clears the data deletes the file, which must not come back.
  expect(() => storage.createSession()).toThrow("not open");
  // The two are the new database and the damaged file that was kept; closing leaves no side files.
  expect(readdirSync(folder)).toHaveLength(2);
});

it("leaves no word of forgotten searches in its files", async () => {
  const { storage, file, path } = await openStorage();
  const { id } = storage.createSession("normal");
  for (let count = 0; count < 50; count += 1)
    storage.addSearch(`divorce lawyer ${count}`, id, undefined, "vault-1a");
  expect(storage.forgetSearches({ vaultId: "vault-1a" })).toBe(50);
  // The test's own connection closes first, so the storage is the last to let go of the file.
  file.close();
  storage.close();
  const folder = dirname(path);
  // Raw bytes are searched because SQLite can leave deleted rows in free pages, where no query
  // would show them.
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name)));
  expect(files.some((content) => content.includes("divorce lawyer"))).toBe(false);
});
