/*
 * Exercises the recovery layer from a rejected operation to the advice reported about it. One
 * table runs the default handlers through an executor and reads the first action that the observer
 * receives; other cases call executeWithRecovery, the registry and the classifier directly. The
 * last group sends errors through JSON and back. Nothing here waits or retries, since an action is
 * only reported before the error is rethrown or a fallback answers.
 */
import { describe, expect, it, vi } from "vitest";
import { AuthenticationError } from "../authentication-error.ts";
import { CancellationError } from "../cancellation-error.ts";
import { HttpError } from "../http-error.ts";
import { NetworkError } from "../network-error.ts";
import { RateLimitError } from "../rate-limit-error.ts";
import type { ServiceError } from "../service-error.ts";
import { TimeoutError } from "../timeout-error.ts";
import { createDefaultRecoveryHandlers } from "./default-recovery-handlers.ts";
import { ErrorClassifier } from "./error-classifier.ts";
import { createRecoveryExecutor, executeWithRecovery } from "./execute-with-recovery.ts";
import type { RecoveryAction } from "./recovery-handler.ts";
import { RecoveryHandlerRegistry } from "./recovery-handler-registry.ts";
import { rehydrateServiceError, type SerializedServiceError } from "./rehydrate-service-error.ts";

/**
 * The advice table spreads each row's extra fields over a copy of this, so a row can add batchSize
 * without changing it for the others.
 */
const context = { serviceId: "embedding", operation: "executeTask", attempt: 1 };
const backOff = (maxRetries: number, baseDelayMs: number): RecoveryAction => ({
  type: "retry_with_backoff",
  strategy: "exponential",
  maxRetries,
  baseDelayMs,
});
/**
 * These headers answer null to every lookup but name a wait of 9000 ms. With them the
 * insufficient_quota row expects wait_for_quota; without them the same body expects
 * switch_provider.
 */
const retryAfter = { get: () => null, getRetryAfterMs: () => 9000 };

describe("the default advice", () => {
  // Rows that share a status differ in body, headers or context. A 413 with batchSize 8 is to be
  // halved by the factor 0.5, while batchSize 1 can't be divided further and expects skip.
  it.each([
    [new RateLimitError("slow down", 30_000), {}, { type: "wait_for_quota", retryAfterMs: 30_000 }],
    [new RateLimitError("slow down"), {}, backOff(3, 2000)],
    [new HttpError(429, "", "insufficient_quota"), {}, { type: "switch_provider" }],
    [
      new HttpError(429, "", "insufficient_quota", retryAfter),
      {},
      { type: "wait_for_quota", retryAfterMs: 9000 },
    ],
    [
      new HttpError(400, "", { error: { message: "Batch size is over 100" } }),
      {},
      { type: "reduce_batch", factor: 0.5 },
    ],
    [
      new HttpError(429, "", "Request too large: Limit 40000, Requested 50000. The input must be reduced."),
      {},
      { type: "reduce_batch", factor: 0.5 },
    ],
    [new HttpError(413, "", "Payload too large"), { batchSize: 8 }, { type: "reduce_batch", factor: 0.5 }],
    [new HttpError(413, "", "Payload too large"), { batchSize: 1 }, { type: "skip" }],
    [new AuthenticationError("", "not_configured"), {}, { type: "configure_credentials" }],
    [new AuthenticationError("", "expired"), {}, { type: "refresh_credentials" }],
    [new HttpError(403, ""), {}, { type: "refresh_credentials" }],
    [
      new AuthenticationError("", "permission_denied"),
      {},
      { type: "abort", reason: "Authentication failed: permission_denied" },
    ],
    [new NetworkError("getaddrinfo ENOTFOUND"), {}, backOff(3, 5000)],
    [new NetworkError("connect ECONNREFUSED"), {}, backOff(5, 1000)],
    [new HttpError(500, ""), {}, backOff(3, 1000)],
    [new HttpError(503, "", "Model overloaded"), {}, backOff(5, 5000)],
    [new HttpError(404, ""), {}, undefined],
  ] as [ServiceError, object, RecoveryAction | undefined][])("for %s in %j", async (error, more, action) => {
    const onRecoveryAction = vi.fn();
    const { execute } = createRecoveryExecutor({
      handlers: createDefaultRecoveryHandlers(),
      onRecoveryAction,
    });
    // With no fallback the executor must reject with the very same object, even after it has
    // reported an action; toBe checks identity, not likeness.
    await expect(execute(() => Promise.reject(error), { ...context, ...more })).rejects.toBe(error);
    // The observer isn't called when no handler offers an action, so the lookup gives undefined,
    // which is what the 404 row expects.
    expect(onRecoveryAction.mock.calls[0]?.[0]).toEqual(action);
  });
});

describe("executeWithRecovery", () => {
  it("answers the fallback with the classified failure", async () => {
    const error = new TimeoutError(5);
    const fallback = vi.fn().mockReturnValue("instead");
    const onClassified = vi.fn();
    const run = executeWithRecovery(() => Promise.reject(error), { context, fallback, onClassified });
    expect(await run).toBe("instead");
    const classification = { category: "timeout", severity: "warning", isRetryable: true };
    // The two callbacks take their arguments in opposite order: the fallback gets the error first,
    // onClassified the classification.
    expect(fallback).toHaveBeenCalledWith(error, classification);
    expect(onClassified).toHaveBeenCalledWith(classification, error);
  });

  it("leaves other exceptions alone", async () => {
    const fallback = vi.fn();
    const bug = new Error("bug");
    // A plain Error is no ServiceError, so it is rethrown before it is classified and the fallback
    // is never asked.
    await expect(executeWithRecovery(() => Promise.reject(bug), { context, fallback })).rejects.toBe(bug);
    expect(fallback).not.toHaveBeenCalled();
  });
});

describe("RecoveryHandlerRegistry", () => {
  it("asks by priority, then by registration, and passes on what handlers add", async () => {
    const asked: unknown[] = [];
    const handler = (name: string, priority?: number, handled = false) => ({
      name,
      priority,
      matches: () => true,
      // Each handler records the name left by the one before it and then leaves its own, so the
      // list shows both the order and the handing on of context.
      handle: async (_error: ServiceError, { last }: Record<string, unknown>) => {
        asked.push([name, last]);
        return { handled, modifiedContext: { last: name } };
      },
    });
    const registry = new RecoveryHandlerRegistry();
    expect(await registry.handle(new CancellationError(), context)).toEqual({ handled: false });
    // Sorted, these stand as a (1), b (50), c (50) and late (100 by default). The tie keeps b
    // before c, and late is never asked because c reports the failure as handled.
    registry.registerAll([handler("late"), handler("b", 50), handler("c", 50, true), handler("a", 1)]);
    await registry.handle(new CancellationError(), context);
    expect(asked).toEqual([
      ["a", undefined],
      ["b", "a"],
      ["c", "b"],
    ]);
    registry.unregister("c");
    expect(registry.size).toBe(3);
  });
});

describe("ErrorClassifier", () => {
  // The plain Error in the last row must be given a category as well, instead of making the
  // classifier throw.
  it.each([
    [new AuthenticationError("", "not_configured"), "auth", "warning", false],
    [new HttpError(404, ""), "not_found", "warning", false],
    [new HttpError(413, ""), "input_validation", "warning", false],
    [new HttpError(418, ""), "input_validation", "error", false],
    [new HttpError(302, ""), "server", "error", true],
    [new CancellationError(), "cancelled", "info", false],
    [new Error("bug"), "unknown", "error", false],
  ] as const)("sorts %s as %s", (error, category, severity, isRetryable) => {
    expect(new ErrorClassifier().classify(error)).toEqual({ category, severity, isRetryable });
  });
});

describe("rehydrateServiceError", () => {
  it.each([
    new HttpError(429, "Too Many Requests", { message: "slow" }),
    new NetworkError("reset", new Error("gone")),
    new TimeoutError(5000),
    new AuthenticationError("no", "revoked"),
    new RateLimitError("slow", 100, "api"),
    new CancellationError(),
  ])("makes a %s again from its JSON", (error) => {
    // JSON.stringify calls the error's toJSON, so the record holds plain fields only.
    const again = rehydrateServiceError(JSON.parse(JSON.stringify(error)) as SerializedServiceError);
    expect(again.constructor).toBe(error.constructor);
    // A rebuilt error takes a new timestamp and is given no cause, so both are left out of the
    // comparison.
    const { timestamp: _, cause: __, ...fields } = error.toJSON();
    expect(again.toJSON()).toMatchObject(fields);
  });

  it("refuses other names", () => {
    expect(() => rehydrateServiceError({ name: "TypeError" })).toThrow("Unknown error type: TypeError");
  });
});
