/*
 * Plays a service against `DownloadRetryHandler` and a real `DownloadClock` on fake timers, so
 * that minutes of waiting pass at once. `startDownload` holds the state of one download: `fail`
 * sets or clears the error of the service, and `next` asks for a page and returns its outcome with
 * the whole minutes it took. A page takes two minutes and the clock allows five, which explains
 * the numbers that the tests expect.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { CancellationError } from "../../../core/errors/cancellation-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { wait } from "../../../libs/wait.ts";
import { DownloadClock } from "./download-clock.ts";
import { DownloadRetryHandler } from "./download-retry-handler.ts";

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const refuse = (seconds: number) =>
  new HttpError(429, "", undefined, { get: () => null, getRetryAfterMs: () => seconds * 1000 });

/** A service that takes its time for each page, and fails when told to. */
function startDownload() {
  const clock = new DownloadClock(5 * MINUTE_MS);
  const cancellation = new AbortController();
  // Ends a wait both when the time is up and when the user cancels; the handler tells them apart
  // by the clock's own signal.
  const signal = AbortSignal.any([clock.signal, cancellation.signal]);
  const waits: (string | undefined)[] = [];
  const retries = new DownloadRetryHandler(3, clock, (message) => waits.push(message));
  let failure: Error | undefined;
  const fetchPage = () =>
    retries.execute(
      async () => {
        // Read anew at each attempt, so a failure that is cleared during the waiting lets the next
        // attempt succeed.
        if (failure) throw failure;
        await wait(2 * MINUTE_MS, signal).catch(() => Promise.reject(new CancellationError()));
        return "page";
      },
      { signal, jitter: 0 },
    );
  const fail = (error?: Error) => {
    failure = error;
  };
  /** The next page, or what it failed with, and the minutes that it took. */
  const next = async () => {
    const start = Date.now();
    let outcome: unknown;
    void fetchPage().then(
      (page) => (outcome = page),
      (error) => (outcome = error),
    );
    // Moves the fake time in steps of a second until the promise has settled; nothing would settle
    // without it.
    while (outcome === undefined) await vi.advanceTimersByTimeAsync(1000);
    return [outcome, Math.floor((Date.now() - start) / MINUTE_MS)];
  };
  return { next, fail, waits, cancel: () => cancellation.abort() };
}

it("gives each page the whole time", async () => {
  const { next } = startDownload();
  // Five pages take ten minutes together, twice the limit, so this passes only if the clock
  // restarts after each page.
  for (let page = 0; page < 5; page++) expect(await next()).toEqual(["page", 2]);
});

it("waits for a lost connection once a page has arrived, until the time is up", async () => {
  const { next, fail, waits } = startDownload();
  const lost = new NetworkError("getaddrinfo EAI_AGAIN");
  fail(lost);
  // No page has arrived yet, so the failure comes back within the first minute and no wait is
  // told.
  expect(await next()).toEqual([lost, 0]);
  expect(waits).toEqual([]);

  fail();
  await next();
  fail(lost);
  // The timer calls `fail` without an error, which clears the failure: two minutes of waiting and
  // two for the page make four.
  setTimeout(fail, 2 * MINUTE_MS);
  expect(await next()).toEqual(["page", 4]);
  expect([waits.at(0), waits.at(-1)]).toEqual(["Waiting for the internet connection", undefined]);

  fail(lost);
  expect(await next()).toEqual([lost, 5]);
});

it.each([
  ["takes no more requests", refuse(60), "Waiting until the service takes more requests"],
  ["is being restarted", new HttpError(503, ""), "Waiting until the service answers again"],
])("waits for a service that %s, but not for hours", async (_, failure, told) => {
  const { next, fail, waits } = startDownload();
  await next();
  fail(failure);
  setTimeout(fail, 2 * MINUTE_MS);
  expect(await next()).toEqual(["page", 4]);
  expect(waits).toContain(told);

  // Asks for a wait of 86,400 seconds, a whole day, but the clock ends it after five minutes.
  const tomorrow = refuse(86_400);
  fail(tomorrow);
  expect(await next()).toEqual([tomorrow, 5]);
});

it("stops waiting when it is cancelled", async () => {
  const { next, fail, cancel } = startDownload();
  await next();
  fail(new NetworkError("reset"));
  setTimeout(cancel, MINUTE_MS);
  // The clock still has time left, so the cancellation itself comes through and not the lost
  // connection.
  expect(await next()).toEqual([expect.any(CancellationError), 1]);
});
