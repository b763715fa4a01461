/*
 * Drives the enforcer with small limits and a fake clock, so that a minute passes at once. The
 * tests track queries first and then check the quota, as a check itself counts nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { QuotaExceededError } from "../database-errors.ts";
import { agentContext, appContext, userContext } from "../testing/test-contexts.ts";
import { QuotaEnforcer } from "./quota-enforcer.ts";

let enforcer: QuotaEnforcer;

beforeEach(() => {
  // Must come before the enforcer is made, or its interval would run on the real clock.
  vi.useFakeTimers();
  enforcer = new QuotaEnforcer({ maxWritesPerMinute: 2, maxReadsPerMinute: 3, maxBytesReadPerMinute: 100 });
});

afterEach(() => {
  enforcer.destroy();
  vi.useRealTimers();
});

it("stops whoever reached a limit until the minute is over", () => {
  const user = userContext();
  enforcer.trackQuery(user, "settings.db", "write");
  enforcer.checkQuota(user);
  // The first write made 1 of 2, which passed; this one makes 2, and reaching the limit is enough
  // to stop.
  enforcer.trackQuery(user, "settings.db", "write");

  const check = () => enforcer.checkQuota(user);
  expect(check).toThrow(QuotaExceededError);
  expect(check).toThrow(
    expect.objectContaining({ contextId: user.id, limitName: "writes per minute", current: 2, limit: 2 }),
  );
  enforcer.checkQuota(userContext());

  vi.advanceTimersByTime(60_000);
  enforcer.checkQuota(user);
});

it("counts the bytes that were read", () => {
  const agent = agentContext("trusted");
  // Agents have their own limits for queries, writes and deletes but not for bytes, so the 100
  // from above holds.
  enforcer.trackQuery(agent, "vault-a1.db", "read", 100);
  expect(() => enforcer.checkQuota(agent)).toThrow("bytes read per minute");
});

it("never stops the application and does not remember who only asks", () => {
  const app = appContext();
  for (let query = 0; query < 5; query += 1) enforcer.trackQuery(app, "actors.db", "write");
  enforcer.checkQuota(app);
  // Asking gives zeros without storing them, so only the application is counted below.
  expect(enforcer.getQuotaUsage("somebody")).toMatchObject({ queries: 0 });
  expect(enforcer.getStats()).toMatchObject({ activeContexts: 1, usage: [{ contextId: "app", writes: 5 }] });
});
