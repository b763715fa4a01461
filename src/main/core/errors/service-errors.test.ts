/*
 * Pins down what service errors derive from a raw failure: flags and messages from an HTTP status
 * and body, kinds of network failure from the message text, the JSON form, and the step from a 429
 * answer to a rate limit error.
 */
import { describe, expect, it } from "vitest";
import { HttpError, type HttpResponseHeaders } from "./http-error.ts";
import { NetworkError } from "./network-error.ts";
import { RateLimitError } from "./rate-limit-error.ts";

const retryAfter = (milliseconds: number | null): HttpResponseHeaders => ({
  get: () => null,
  getRetryAfterMs: () => milliseconds,
});

describe("HttpError", () => {
  // Only the flags that a row states are compared. A 429 counts as a client error and is retryable
  // all the same.
  it.each([
    [503, { isRetryable: true, isServerError: true, isClientError: false }],
    [429, { isRetryable: true, isRateLimited: true, isClientError: true }],
    [404, { isRetryable: false, isAuthError: false, isClientError: true }],
    [401, { isRetryable: false, isAuthError: true }],
  ])("knows what %i means", (status, meaning) => {
    expect(new HttpError(status, "Reason")).toMatchObject({ message: `HTTP ${status}: Reason`, ...meaning });
  });

  // The rows fix an order: a top-level message wins over a string in error, which wins over
  // error_description. An error object without a message, or a body of plain text, gives
  // undefined.
  it.each([
    [{ error: { message: "nested" } }, "nested"],
    [{ error: "short", message: "whole" }, "whole"],
    [{ error: "short", error_description: "long" }, "short"],
    [{ error: { code: 1 } }, undefined],
    ["plain text", undefined],
    [undefined, undefined],
  ])("finds the message in %j", (body, message) => {
    expect(new HttpError(400, "", body).getErrorMessage()).toBe(message);
  });
});

describe("NetworkError", () => {
  it("tells kinds of failures apart", () => {
    expect(new NetworkError("getaddrinfo ENOTFOUND").isDnsError).toBe(true);
    expect(new NetworkError("connect ECONNREFUSED").isConnectionRefused).toBe(true);
    expect(new NetworkError("expired Certificate").isTlsError).toBe(true);
    expect(new NetworkError("socket hang up")).toMatchObject({ isDnsError: false, isTlsError: false });
  });

  it("serialises only its cause's message, and starts its stack where it was made", () => {
    const error = NetworkError.fromFetchError(new Error("reset"));
    // Stringifying goes through toJSON, which reduces the cause to its message, so the cause's
    // stack does not travel along.
    expect(JSON.parse(JSON.stringify(error))).toEqual({
      name: "NetworkError",
      code: "NETWORK_ERROR",
      message: "reset",
      isRetryable: true,
      timestamp: error.timestamp.toISOString(),
      cause: { message: "reset" },
    });
    // The base class captures the stack from new.target, which hides the constructors' own frames.
    expect(error.stack).not.toContain("new ServiceError");
    expect(new NetworkError("x").toJSON()).not.toHaveProperty("cause");
  });
});

describe("RateLimitError", () => {
  it("comes from the answer 429 only", () => {
    const error = RateLimitError.fromHttpError(new HttpError(429, "", undefined, retryAfter(5000)), "books");
    expect(error).toMatchObject({ message: "Rate limit exceeded", retryAfterMs: 5000, serviceId: "books" });
    // Without headers no wait is known, and the field stays undefined instead of becoming 0.
    expect(RateLimitError.fromHttpError(new HttpError(429, "")).retryAfterMs).toBeUndefined();
    expect(() => RateLimitError.fromHttpError(new HttpError(500, ""))).toThrow("non-429");
  });
});
