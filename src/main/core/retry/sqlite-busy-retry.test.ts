/*
 * Puts the async and the sync retry through the same cases by way of a common call shape, with a
 * fake logger that shows what was reported. A second group checks which values count as a lock,
 * directly and through chains of causes. Delays of a millisecond or two without jitter keep the
 * real waits short.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { isSqliteBusyError, isSqliteBusyErrorInChain } from "./sqlite-busy-error.ts";
import { withSqliteRetry, withSqliteRetrySync } from "./sqlite-busy-retry.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const quickly = { baseDelayMs: 1, useJitter: false };

beforeEach(() => {
  // Each retry call fetches its logger anew, so the spy has to be in place before the call, not
  // before the import.
  vi.spyOn(OTelLoggerFactory, "getLogger").mockReturnValue(logger as never);
});

afterEach(() => {
  // The logger's functions are shared by all tests; without clearing, their call counts would add
  // up from one test to the next.
  vi.restoreAllMocks();
  vi.clearAllMocks();
});

/**
 * Throws the same error object each time, which lets the tests check by identity that it comes
 * back unwrapped.
 */
function failingTimes(failures: number, error: Error): () => string {
  let runs = 0;
  return () => {
    runs += 1;
    if (runs <= failures) throw error;
    return `run ${runs}`;
  };
}

/**
 * Gives both forms one signature and a promise as result, so a throw of the sync form becomes a
 * rejection as well.
 */
const FORMS = {
  withSqliteRetry: (operation: () => string, options: object) =>
    withSqliteRetry(async () => operation(), options, { op: "insert" }),
  withSqliteRetrySync: async (operation: () => string, options: object) =>
    withSqliteRetrySync(operation, options, { op: "insert" }),
};

describe.each(Object.entries(FORMS))("%s", (name, retry) => {
  const locked = new Error("database is locked");

  it("repeats an operation until the lock is gone", async () => {
    await expect(retry(failingTimes(2, locked), quickly)).resolves.toBe("run 3");
    expect(logger.warn).toHaveBeenCalledTimes(2);
    expect(logger.warn).toHaveBeenLastCalledWith(
      `[${name}] SQLITE_BUSY — retrying`,
      expect.objectContaining({ attempt: 2, op: "insert" }),
    );
    expect(logger.error).not.toHaveBeenCalled();
  });

  it("passes on the lock itself when its attempts are used up", async () => {
    // Two attempts mean two warnings though only one retry follows: the last failure is reported
    // as well, before the error entry.
    await expect(retry(failingTimes(9, locked), { ...quickly, maxAttempts: 2 })).rejects.toBe(locked);
    expect(logger.warn).toHaveBeenCalledTimes(2);
    expect(logger.error).toHaveBeenCalledExactlyOnceWith(
      `[${name}] SQLITE_BUSY retry budget exhausted`,
      expect.objectContaining({ attempts: 2, op: "insert" }),
    );
  });

  it("passes on any other failure at once", async () => {
    // SQLITE_LOCKED is a different code from SQLITE_BUSY and must not be repeated.
    const other = Object.assign(new Error("no such table"), { code: "SQLITE_LOCKED" });
    await expect(retry(failingTimes(1, other), quickly)).rejects.toBe(other);
    expect(logger.warn).not.toHaveBeenCalled();
  });
});

describe("recognising a lock", () => {
  it.each([
    [{ code: "SQLITE_BUSY" }, true],
    [{ code: "SQLITE_BUSY_SNAPSHOT" }, true],
    [new Error("step failed: SQLITE_BUSY"), true],
    [{ code: "SQLITE_LOCKED", message: "table is in use" }, false],
    ["SQLITE_BUSY", false],
    [null, false],
  ])("of %o: %s", (error, busy) => {
    expect(isSqliteBusyError(error)).toBe(busy);
  });

  it("looks at causes, but not without end", () => {
    const wrapped = (times: number): unknown =>
      times === 0 ? { code: "SQLITE_BUSY" } : new Error("failed", { cause: wrapped(times - 1) });
    // The error itself is depth 0, so four wrappers put the busy one at depth 4, the last that is
    // looked at; a fifth puts it out of reach.
    expect(isSqliteBusyErrorInChain(wrapped(4))).toBe(true);
    expect(isSqliteBusyErrorInChain(wrapped(5))).toBe(false);
    const circular = new Error("failed");
    // An error that is its own cause would loop for ever without the depth limit.
    circular.cause = circular;
    expect(isSqliteBusyErrorInChain(circular)).toBe(false);
  });
});
