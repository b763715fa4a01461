/*
 * Checks that only a locked database is worth another attempt, that the waits double, and that the
 * last error itself reaches the caller. A base delay of 1 ms keeps the waits short.
 */
import { expect, it, vi } from "vitest";
import { retryOnSqliteBusy } from "./retry-on-sqlite-busy.ts";

const busy = Object.assign(new Error("database is locked"), { code: "SQLITE_BUSY" });
/**
 * A function, so that each case counts warnings on a mock of its own.
 */
const options = () => ({ label: "settling", baseDelayMs: 1, logger: { warn: vi.fn() } });

it("tries again after longer and longer waits while somebody else writes", async () => {
  const retry = options();
  const work = vi.fn().mockRejectedValueOnce(busy).mockRejectedValueOnce(busy).mockResolvedValue("done");
  expect(await retryOnSqliteBusy(work, retry)).toBe("done");
  expect(retry.logger.warn.mock.calls.map(([, details]) => details)).toMatchObject([
    { attempt: 1, delayMs: 1 },
    { attempt: 2, delayMs: 2 },
  ]);
});

// Four attempts are the first one and the three retries allowed by default.
it.each([
  ["a database that stays locked", busy, 4],
  ["any other failure", new Error("no such table"), 1],
])("gives up on %s", async (_, failure, attempts) => {
  const work = vi.fn().mockRejectedValue(failure);
  await expect(retryOnSqliteBusy(work, options())).rejects.toBe(failure);
  expect(work).toHaveBeenCalledTimes(attempts);
});
