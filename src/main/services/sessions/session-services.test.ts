/*
 * These tests run a SessionService and a SearchService on a shared event bus, with an in-memory
 * database and a fake clock. `start` builds both services, discards the events of their start, and
 * hands back `ask` for requests over channels and `takeEvents` for whatever was published since
 * the last look. Each test moves the clock or sends requests, then compares answers and events.
 * Because `takeEvents` empties the list, the order of its calls decides which step an event is
 * counted under.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import {
  SearchEventType,
  SearchIpcChannel,
  SessionEventType,
  SessionIpcChannel,
  WidgetIpcChannel,
} from "../../../../shared/channels/sessions.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { CONFIDENTIAL_EVENT_TYPES } from "../../core/event-bus/confidential-events.ts";
import { SearchService } from "./search-service.ts";
import type { EarlierSearches } from "./session-records.ts";
import { SessionService, type SessionServiceOptions } from "./session-service.ts";

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;

beforeEach(() => {
  vi.stubEnv("TEST_HARNESS", "true");
  // The timers must be fake before a service starts, or its timeouts would be real ones. The faked
  // Date stands still between advances, so exact times can be compared.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

interface Answer {
  readonly success: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: each channel answers something else.
  readonly data: any;
  readonly error?: { readonly code: string; readonly message: string };
}

/**
 * The bus is subscribed to before the services exist, so nothing they publish is missed. Options
 * come after the database path and may override it.
 */
async function start(options: Partial<SessionServiceOptions> = {}) {
  const bus = new CentralEventBus();
  const events: BusEvent[] = [];
  bus.subscribe((event) => events.push(event));
  const sessions = new SessionService(bus, { databasePath: ":memory:", ...options });
  const searches = new SearchService(sessions, bus);
  await sessions.initialize();
  await searches.initialize();
  // The searches stop first because they were built on the sessions and may still need them.
  const stop = async () => {
    await searches.shutdown();
    await sessions.shutdown();
  };
  // Runs after a failed test too. A test may already have called `stop` itself, so stopping must
  // bear being repeated.
  onTestFinished(stop);
  const ask = async (channel: string, request: unknown = {}) => {
    // A channel that the sessions don't handle goes to the searches, so a channel unknown to both
    // is answered by the searches as well.
    const service = sessions.getIpcHandler(channel) ? sessions : searches;
    return (await service.handleIpcRequest(channel, request)) as Answer;
  };
  /** What has happened since the last look, with what it carried. */
  const takeEvents = () =>
    events
      .splice(0)
      .filter(({ type }) => type.startsWith("session:session-") || type.startsWith("search:"))
      .map(({ type, data }) => [type, data] as const);
  // Drops the events of the start, so a test sees only what it causes.
  takeEvents();
  return { bus, sessions, searches, ask, takeEvents, stop };
}

it("ends a session in its time and starts the next, however busy it is", async () => {
  const { sessions, searches, takeEvents } = await start();
  const first = sessions.getCurrentSession()!;
  // 23 hours are well past the idle limit of 2 hours but one short of the day after which the
  // session ends.
  vi.advanceTimersByTime(23 * HOUR_MS);
  searches.trackSearch({ query: "bread" });
  // The idle event comes first because it fired while the clock advanced, before the search.
  // `toMatchObject` ignores fields not named here, yet the number and order of events must match
  // exactly.
  expect(takeEvents()).toMatchObject([
    [SessionEventType.SESSION_IDLE, { sessionId: first.id, idleDuration: 2 * HOUR_MS }],
    [SearchEventType.CACHE_MISS, { query: "bread" }],
    [SessionEventType.SESSION_ACTIVITY, { activityType: "user_interaction" }],
    [SearchEventType.SEARCH_TRACKED, { query: "bread", cached: false }],
  ]);
  // This hour completes the 24. The search one hour ago did not put off the end, so the duration
  // is exactly a day. The search is counted in the old session, and the new one begins at 0.
  vi.advanceTimersByTime(HOUR_MS);
  expect(takeEvents()).toMatchObject([
    [SessionEventType.SESSION_EXPIRED, { sessionId: first.id }],
    [
      SessionEventType.SESSION_ENDED,
      { reason: "timeout", duration: DAY_MS, stats: { totalSearches: 1, totalActions: 0 } },
    ],
    [SessionEventType.SESSION_STARTED, { session: { totalSearches: 0 } }],
  ]);
});

// Node keeps a timer's delay in a signed 32-bit number of milliseconds, at most 2,147,483,647 or
// about 24.8 days, and fires after 1 ms when it is exceeded. 60 days are 5,184,000,000 ms, so a
// single timeout can't cover them.
it("keeps a session open for longer than the system's timers can count", async () => {
  const { sessions, ask } = await start({ autoStart: false, idleTimeout: 0 });
  expect(sessions.getCurrentSession()).toBeUndefined();
  const { session } = (await ask(SessionIpcChannel.START_SESSION, { sessionType: "deep" })).data;
  // The new end is 60 days from now and not 60 days added to the former end, as the expected
  // `newEndTime` shows.
  const extend = { sessionId: session.id, extendBy: 60 * DAY_MS };
  expect((await ask(SessionIpcChannel.EXTEND_SESSION, extend)).data).toEqual({
    success: true,
    newEndTime: Date.now() + 60 * DAY_MS,
  });
  const other = { sessionId: "another" };
  // A session that isn't the current one is refused within the data; the request itself doesn't
  // fail.
  expect((await ask(SessionIpcChannel.EXTEND_SESSION, other)).data).toEqual({ success: false });
  // One millisecond before the end the session must still be open, and with the next one it must
  // be gone. This catches a timer that is cut short as well as one that runs over.
  vi.advanceTimersByTime(60 * DAY_MS - 1);
  expect(sessions.getCurrentSession()?.id).toBe(session.id);
  vi.advanceTimersByTime(1);
  expect(sessions.getCurrentSession()).toBeUndefined();
});

it("ends stored sessions, and only the current one with its timers", async () => {
  const { sessions, ask, takeEvents } = await start();
  const first = sessions.getCurrentSession()!;
  // Starting a session while another is open ends the open one first, with a reason of its own.
  await ask(SessionIpcChannel.START_SESSION);
  expect(takeEvents()).toMatchObject([
    [SessionEventType.SESSION_ENDED, { sessionId: first.id, reason: "new_session" }],
    [SessionEventType.SESSION_STARTED, {}],
  ]);
  const second = sessions.getCurrentSession()!;
  const end = async (sessionId: string) =>
    (await ask(SessionIpcChannel.END_SESSION, { sessionId })).data.success;
  // The entries are evaluated in order, so the last one shows the state after both attempts.
  // Ending a stored session that is no longer current succeeds, an unknown id does not, and
  // neither touches the second session.
  expect([await end(first.id), await end("another"), sessions.getCurrentSession()]).toEqual([
    true,
    false,
    second,
  ]);
  expect(await end(second.id)).toBe(true);
  expect((await ask(SessionIpcChannel.GET_CURRENT_SESSION)).data).toEqual({ session: null });
  // With no session open, `ensureSession` starts one and gives its id. It runs before the right
  // side is evaluated, which therefore finds the new session.
  expect(sessions.ensureSession()).toBe(sessions.getCurrentSession()!.id);
});

it("goes on with a session that was open when the application ended", async () => {
  const { sessions, takeEvents } = await start();
  const { id } = sessions.getCurrentSession()!;
  vi.spyOn(sessions.getStorage(), "close").mockImplementation(() => {});
  // As after a crash, nothing was ended.
  const next = new SessionService(new CentralEventBus(), { databasePath: ":memory:" });
  // Two in-memory databases share nothing, so the second service could not find the row by itself.
  // The spy hands it the open session from the first storage.
  vi.spyOn(next.getStorage(), "getCurrentSession").mockReturnValue(sessions.getStorage().getSession(id));
  await next.initialize();
  expect([next.getCurrentSession()?.id, takeEvents()]).toEqual([id, []]);
  // The real `close` must be back before the test finishes, since `stop` then shuts down the first
  // service.
  vi.restoreAllMocks();
  await next.shutdown();
});

it("remembers searches, and answers from the cache what it knows", async () => {
  const { searches, ask } = await start();
  // Cached as "bread" and asked for as "Bread": the cache key ignores capitals.
  searches.cacheSearchResults("bread", ["a loaf"]);
  const { data } = await ask(SearchIpcChannel.TRACK_SEARCH, { query: "Bread", vaultId: "vault-1a" });
  expect(data).toEqual({ searchId: expect.any(String), cached: true, results: ["a loaf"] });
  const { searchId } = data;
  const click = { searchId, resultId: "12", resultType: "block", position: 0 };
  expect(await ask(SearchIpcChannel.TRACK_CLICK, click)).toMatchObject({ data: { success: true } });
  const success = { searchId, signal: "opened", confidence: 0 };
  // Here `type` is looked for on the answer itself, not within its data.
  expect(await ask(SearchIpcChannel.TRACK_SUCCESS, success)).toMatchObject({ type: "direct", success: true });
  expect((await ask(SearchIpcChannel.GET_RECENT_SEARCHES)).data.searches).toMatchObject([{ query: "Bread" }]);
  expect((await ask(SearchIpcChannel.GET_INSIGHTS)).data).toMatchObject({
    successRate: 0.75,
    totalSearches: 1,
    topQueries: [{ query: "Bread", count: 1 }],
  });
  expect((await ask(SearchIpcChannel.CLEAR_CACHE)).data).toEqual({ cleared: 1 });
});

it("tells the earlier searches in a vault by session, and forgets them when that is wished", async () => {
  const { searches, ask } = await start();
  // A second passes before each search, so no two share a timestamp and the order is certain.
  const track = (query: string, vaultId = "vault-1a", context?: { type: string; id: string }) => {
    vi.advanceTimersByTime(1000);
    searches.trackSearch({ query, vaultId, context });
  };
  const list = async (vaultId = "vault-1a") => {
    const { sessions } = (await ask(SearchIpcChannel.GET_EARLIER_SEARCHES, { vaultId })).data;
    return sessions.map((session: EarlierSearches) => session.searches.map(({ query }) => query));
  };
  const forget = async (what: object) =>
    (await ask(SearchIpcChannel.FORGET_SEARCHES, { vaultId: "vault-1a", ...what })).data.forgotten;
  for (const query of ["bread", "oven", "Bread "]) track(query);
  track("bread", "vault-1a", { type: "narrowed", id: "source=3" });
  track("secret", "vault-2b");
  await ask(SessionIpcChannel.START_SESSION);
  track("bread");
  track("salt");
  // In the earlier session the first "bread" gives way to the later "Bread ", which is the same
  // text once normalized. The narrowed "bread" stays apart because its context differs. The other
  // vault's "secret" doesn't appear.
  expect(await list()).toEqual([
    ["salt", "bread"],
    ["bread", "Bread ", "oven"],
  ]);
  // Four rows go although the list showed three: the merged "bread" counts too.
  expect(await forget({ query: "BREAD" })).toBe(4);
  expect(await list()).toEqual([["salt"], ["oven"]]);
  const { sessionId } = (await ask(SearchIpcChannel.GET_EARLIER_SEARCHES, { vaultId: "vault-1a" })).data
    .sessions[0];
  expect([await forget({ sessionId }), await list()]).toEqual([1, [["oven"]]]);
  // With neither query nor session given, the whole vault is forgotten, and the other vault keeps
  // its search.
  expect([await forget({}), await list(), await list("vault-2b")]).toEqual([1, [], [["secret"]]]);
});

it("lets no log know what was searched for", async () => {
  const { searches, takeEvents } = await start();
  searches.cacheSearchResults("secret", []);
  for (const query of ["secret", "a secret"]) searches.trackSearch({ query });
  searches.getSearchInsights(7);
  const telling = takeEvents().filter(([, data]) => JSON.stringify(data).includes("secret"));
  // Without this count the next check would also pass if no event carried the text at all.
  expect(telling).toHaveLength(5);
  expect(telling.filter(([type]) => !CONFIDENTIAL_EVENT_TYPES.has(type))).toEqual([]);
});

it("fails with codes of its own, for good once the sessions have ended", async () => {
  const { ask, stop, takeEvents } = await start();
  const click = { searchId: "unknown", resultId: "12", resultType: "block", position: 0 };
  expect(await ask(SearchIpcChannel.TRACK_CLICK, click)).toMatchObject({ error: { code: "SEARCH_ERROR" } });
  await expect(ask(WidgetIpcChannel.GET_FOCUS)).resolves.toMatchObject({
    error: { code: "UNKNOWN_ERROR", message: "Focus widget fetch is disabled (legacy DataGrid)." },
  });
  await stop();
  await stop();
  // However often `stop` runs, the session ends once.
  expect(takeEvents()).toMatchObject([[SessionEventType.SESSION_ENDED, { reason: "app_close" }]]);
});
