/*
 * Checks usage records in a temporary database and, on top of them, which model calls are admitted
 * and what they cost. The clock stands at noon of 3 May 2026 until a test moves it, and so decides
 * the day and month of a record. Tests of admission make their own `DailySpendTracker`, so that
 * money spent or set aside in one doesn't count in the next.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { MODEL_INFO, supposeModelInfo } from "../../../../../shared/models/model-table.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { DailySpendTracker } from "../budgets/daily-spend-tracker.ts";
import { ModelExpenses } from "./model-expenses.ts";
import { UsageTracker } from "./usage-tracker.ts";

/**
 * Comes to 7 tokens a call, and to a recorded cost of 0 unless a test adds one.
 */
const CALL = { actorId: "mira", provider: "openai", model: "gpt-5.5", inputTokens: 5, outputTokens: 2 };

let database: DatabaseAPI;
let tracker: UsageTracker;

beforeEach(async () => {
  // Months count from 0, so 4 is May. Only Date is faked, so real timers keep running.
  vi.useFakeTimers({ now: new Date(2026, 4, 3, 12), toFake: ["Date"] });
  database = await tempActorsDatabase();
  tracker = new UsageTracker(database);
});
afterEach(() => vi.useRealTimers());

describe("What somebody has used today", () => {
  it("is told of that day and nobody else", async () => {
    await tracker.recordUsage({ ...CALL, actorType: "agent" });
    // Exactly midnight already belongs to the new day, so the call before it drops out of the
    // sums. The user with the same id isn't counted either, which leaves two calls of 5 and 2
    // tokens.
    vi.setSystemTime(new Date(2026, 4, 4, 0));
    await tracker.recordUsage({ ...CALL, actorType: "agent", estimatedCostMicros: 3 });
    await tracker.recordUsage({ ...CALL, actorType: "agent" });
    await tracker.recordUsage({ ...CALL, actorType: "user" });
    expect(await tracker.getDailyUsage("agent", "mira")).toEqual({
      totalInputTokens: 10,
      totalOutputTokens: 4,
      totalCalls: 2,
      totalEstimatedCostMicros: 3,
    });
  });

  // One call of 7 tokens is held against each row: limits of 1 call or 7 tokens are reached, those
  // of 2 calls or 8 tokens aren't.
  it.each([
    [{}, false, false],
    [{ maxDailyCalls: 1, maxDailyTokens: 8 }, true, false],
    [{ maxDailyCalls: 2, maxDailyTokens: 7 }, false, true],
  ])("is held against %j", async (limits, callsExceeded, tokensExceeded) => {
    await tracker.recordUsage({ ...CALL, actorType: "agent" });
    expect(await tracker.checkQuota("agent", "mira", limits)).toEqual({
      callsExceeded,
      tokensExceeded,
      currentCalls: 1,
      currentTokens: 7,
    });
  });

  it("is nothing where it can't be read", async () => {
    // Writing and reading both fail here and are both caught. The 0 calls that result stay below
    // the limit of 1.
    const broken = new UsageTracker({
      get: () => {
        throw new Error("gone");
      },
    } as unknown as DatabaseAPI);
    await broken.recordUsage({ ...CALL, actorType: "agent" });
    expect(await broken.checkQuota("agent", "mira", { maxDailyCalls: 1 })).toMatchObject({
      callsExceeded: false,
    });
  });
});

it("What was spent is summed up for the day and the month, by model and by whom", async () => {
  const spend = (actorId: string, model: string, estimatedCostMicros: number) =>
    tracker.recordUsage({ ...CALL, actorType: "agent", actorId, model, estimatedCostMicros });
  // One hour before May, so these 9 dollars are missing from the sums below.
  vi.setSystemTime(new Date(2026, 3, 30, 23));
  await spend("mira", "gpt-5.5", 9_000_000);
  vi.setSystemTime(new Date(2026, 4, 1, 1));
  await spend("mira", "small", 1_000_000);
  vi.setSystemTime(new Date(2026, 4, 3, 12));
  await spend("mira", "gpt-5.5", 1_500_000);
  await spend("ada", "gpt-5.5", 500_000);
  // Today has 1.5 + 0.5 = 2 dollars, and the month adds the 1 dollar of 1 May. By actor, the two
  // models of one are joined: 1 + 1.5 = 2.5.
  expect(tracker.getSpending()).toEqual({
    todayUsd: 2,
    monthUsd: 3,
    byModel: [
      { provider: "openai", model: "gpt-5.5", costUsd: 2, totalTokens: 14 },
      { provider: "openai", model: "small", costUsd: 1, totalTokens: 7 },
    ],
    byActor: [
      { actorType: "agent", actorId: "mira", costUsd: 2.5, totalTokens: 14 },
      { actorType: "agent", actorId: "ada", costUsd: 0.5, totalTokens: 7 },
    ],
  });
});

describe("Model calls", () => {
  // Expected to cost 0.5 dollars, five times the 0.1 that 20,000 prompt tokens come to below. The
  // limits in these tests are chosen around that.
  const call = {
    actor: { type: "agent", id: "mira" },
    model: MODEL_INFO.get("gpt-5.5")!,
    expectedUsage: { promptTokens: 100_000, completionTokens: 0 },
  } as const;
  const allow = (maxCostUsd: number | null, dailyMaxUsd: number | null, accumulatedCost = 0) => ({
    budget: { maxCostUsd, dailyMaxUsd },
    run: { accumulatedCost },
  });

  it("of several runs keep to the day's cap together, and are recorded", async () => {
    const spend = new DailySpendTracker();
    const expenses = new ModelExpenses(tracker, spend);
    const first = expenses.begin(call, allow(null, 0.8));
    // The open first call has 0.5 of the 0.8 set aside, so another 0.5 doesn't fit.
    expect(expenses.begin(call, allow(null, 0.8)).stopReason).toBe("daily_max_cost_reached");
    if (first.stopReason) throw new Error(first.stopReason);
    expect(await first.settle({ promptTokens: 20_000, completionTokens: 0 })).toBeCloseTo(0.1, 9);
    expect(spend.getDailyUsdSpent()).toBeCloseTo(0.1, 9);
    expect(await tracker.getDailyUsage("agent", "mira")).toMatchObject({
      totalInputTokens: 20_000,
      totalCalls: 1,
      totalEstimatedCostMicros: 100_000,
    });
    // The reservation is gone and only 0.1 is spent, so 0.1 + 0.5 fits into 0.8. Settled without
    // usage, this call then costs nothing.
    const second = expenses.begin(call, allow(null, 0.8));
    if (second.stopReason) throw new Error(second.stopReason);
    expect(await second.settle()).toBe(0);
    expect(spend.isDailyUsdCapReached(0.2)).toBe(false);
  });

  it("keep to the day's limit of the user, also after a restart", () => {
    const spend = new DailySpendTracker();
    const expenses = new ModelExpenses(tracker, spend, () => ({ dailyMaxUsd: 2, maxCostUsd: null }));
    // Resuming twice must not add the day twice, which would give 3.6.
    for (let time = 0; time < 2; time += 1) spend.resume(() => 1.8);
    expect(spend.getDailyUsdSpent()).toBe(1.8);
    // 1.8 + 0.5 is more than the user's 2 dollars a day.
    const admission = expenses.begin(call, { budget: expenses.getRunBudget(), run: { accumulatedCost: 0 } });
    expect(admission.stopReason).toBe("daily_max_cost_reached");
    // A free model gets the default budget, with the user's limits left aside.
    expect(expenses.getRunBudget({ inputCost: 0, outputCost: 0 }).dailyMaxUsd).toBeNull();
  });

  it("keep to the day's limit with a model whose price nobody knows", async () => {
    const expenses = new ModelExpenses(tracker, new DailySpendTracker());
    const model = supposeModelInfo("openai", "gpt-9");
    const first = expenses.begin({ ...call, model }, allow(null, 1));
    if (first.stopReason) throw new Error(first.stopReason);
    // If an unknown price counted as 0, this usage would leave the whole dollar and the next call
    // would begin.
    await first.settle({ promptTokens: 150_000, completionTokens: 10_000 });
    expect(expenses.begin({ ...call, model }, allow(null, 1)).stopReason).toBe("daily_max_cost_reached");
  });

  it("don't begin when the run has no money left for them", () => {
    const expenses = new ModelExpenses(tracker, new DailySpendTracker());
    // 0.6 + 0.5 passes the run's 1 dollar, while 0.4 + 0.5 stays below it.
    expect(expenses.begin(call, allow(1, null, 0.6)).stopReason).toBe("max_cost_reached");
    expect(expenses.begin(call, allow(1, null, 0.4)).stopReason).toBeUndefined();
  });

  it("go to a model on this computer only if it can take all of them", () => {
    const expenses = new ModelExpenses(tracker, new DailySpendTracker());
    const { contextWindow } = call.model;
    const expectedUsage = { promptTokens: contextWindow, completionTokens: 0 };
    const begin = (local: boolean, promptTokens = contextWindow) =>
      expenses.begin(
        { ...call, model: { ...call.model, local }, expectedUsage: { ...expectedUsage, promptTokens } },
        allow(null, null),
      );
    // A prompt as long as the whole context is refused by a throw, not by a stop reason. Half of
    // it fits, and for a model elsewhere the length isn't checked.
    expect(() => begin(true)).toThrow(expect.objectContaining({ kind: "too-long" }));
    expect(begin(true, contextWindow / 2).stopReason).toBeUndefined();
    expect(begin(false).stopReason).toBeUndefined();
  });
});
