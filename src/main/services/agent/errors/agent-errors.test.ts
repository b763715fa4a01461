/*
 * Pins down how failures are judged and dressed up for the user. Tables of thrown values go
 * through the functions for category, retry, severity and retryability, so each row fixes which
 * sign wins when several are present. The later tests follow an error through decoration, recovery
 * actions and metadata, and then check that an error is still recognised by its fields alone.
 */
import { describe, expect, it } from "vitest";
import { AgentBindingImmutableError, ThreadAgentResolutionError } from "./agent-binding-errors.ts";
import { classifySeverity, isRetryable } from "./assess-error.ts";
import { buildRecoveryActions } from "./build-recovery-actions.ts";
import { decorateAgentError } from "./decorate-agent-error.ts";
import { detectErrorCategory } from "./detect-error-category.ts";
import { shouldRetryJob } from "./failure.ts";
import { buildFailureMetadata, createNoOutputGeneratedError } from "./no-output-failure.ts";

/**
 * Makes a real Error with extra fields. Rows that need no Error use plain objects, because the
 * functions read fields and not classes.
 */
const failing = (message: string, fields: object = {}) => Object.assign(new Error(message), fields);

// Many rows hold two signs on purpose. "401 Unauthorized" from openai is auth, as the auth words
// are tried before the provider, while "fetch failed" from anthropic is provider, as that comes
// before network. A category of its own beats the words "API key", but "weather" is no known
// category and falls through to execution. A thrown text isn't searched for words.
it.each<[string, unknown]>([
  ["auth", failing("401 Unauthorized", { providerId: "openai" })],
  ["provider", failing("fetch failed", { providerId: "anthropic" })],
  ["provider", failing("No Output Generated")],
  ["provider", { name: "AI_APICallError" }],
  ["network", failing("socket hang up", { code: "ECONNRESET" })],
  ["configuration", { code: "BAD_CONFIG" }],
  ["agent", { code: "MODEL_GONE" }],
  ["database", failing("The API key is locked", { category: "database" })],
  ["execution", { category: "weather" }],
  ["execution", undefined],
  ["execution", "api key"],
])("A failure is of the category %s", (category, thrown) => {
  expect(detectErrorCategory(thrown)).toBe(category);
});

// With 3 retries allowed, attempt 3 is still followed by another and attempt 4 is not. A false
// flag under either name stops at once, and isFatal outweighs retryable: true.
it.each<[unknown, number, boolean]>([
  [new Error(), 3, true],
  [new Error(), 4, false],
  [{ retryable: false }, 1, false],
  [{ isRetryable: false }, 1, false],
  [{ retryable: true, isFatal: true }, 1, false],
  ["thrown text", 1, true],
])("%j at attempt %i of 3 is tried again: %s", (thrown, attempt, expected) => {
  expect(shouldRetryJob(thrown, attempt, 3)).toBe(expected);
});

// Severity and retryability are judged apart: DB_CONNECTION_FAILED is fatal by its code, yet
// retryable by the word "timeout". A boolean retryable on the error beats its words, so "try
// again" changes nothing in the third row.
it.each<[object, string, boolean]>([
  [{ message: "Rate limit reached" }, "warning", true],
  [{ code: "DB_CONNECTION_FAILED", message: "timeout" }, "fatal", true],
  [{ isFatal: true, retryable: false, message: "try again" }, "fatal", false],
  [{ severity: "info", code: "ECONNRESET" }, "info", true],
  [{ severity: "ERROR" }, "error", false],
])("%j has the severity %s and counts as retryable: %s", (thrown, severity, retryable) => {
  expect([classifySeverity(thrown), isRetryable(thrown)]).toEqual([severity, retryable]);
});

describe("An error of a chat", () => {
  class LibraryError extends Error {
    /**
     * Must still be there after decoration: the new metadata is merged with what the error
     * brought.
     */
    readonly metadata = { responseId: "r" };
  }

  it("learns what happened when the model gave no output, and keeps its class", () => {
    // Frozen, so that any write to the original would throw instead of passing unnoticed.
    const thrown = Object.freeze(new LibraryError("No output generated."));
    const decorated = decorateAgentError(thrown, { providerId: "openai", modelId: "m", threadId: "t" });
    expect(decorated).toBeInstanceOf(LibraryError);
    expect(decorated).toMatchObject({
      message: thrown.message,
      stack: thrown.stack,
      code: "AI_NO_OUTPUT_GENERATED",
      category: "provider",
      retryable: false,
      providerId: "openai",
      metadata: {
        responseId: "r",
        failureKind: "ai-no-output-generated",
        providerId: "openai",
        modelId: "m",
        threadId: "t",
      },
    });
    // The additions belong to the copy alone.
    expect(thrown).not.toHaveProperty("code");
    // willRetry is false, so no "retry" action comes first. The configure action shows that the
    // decorated copy is still recognised as a failure without output.
    expect(
      buildRecoveryActions({ retryCount: 0, maxRetries: 3 }, decorated, false).map(({ id }) => id),
    ).toEqual(["configure-model-or-provider", "cancel", "dismiss"]);
  });

  it("stays the same object when nothing is missing", () => {
    // An empty providerId counts as present, because the field's existence is checked and not its
    // value. Text and null can't carry fields and come back as they are.
    for (const thrown of [failing("a", { providerId: "" }), "text", null]) {
      expect(decorateAgentError(thrown, { providerId: "xai" })).toBe(thrown);
    }
    const ordinary = new Error("b");
    // An empty providerId in the context adds nothing, so no copy is made.
    expect(decorateAgentError(ordinary, { providerId: "" })).toBe(ordinary);
    expect(decorateAgentError(ordinary, { providerId: "xai" })).toMatchObject({ providerId: "xai" });
  });

  it("counts what was used, zeros included, and takes nothing from a list", () => {
    // The empty finishReason is dropped, but 0 tokens is a real count and has to stay.
    const context = { finishReason: "", promptTokens: 0, modelId: "m" };
    const expected = { failureKind: "ai-no-output-generated", modelId: "m", promptTokens: 0 };
    expect(buildFailureMetadata(["a"], context)).toEqual(expected);
    expect(createNoOutputGeneratedError(context)).toMatchObject({ metadata: expected, retryable: false });
  });
});

it("Errors are recognised after they have lost their class", () => {
  const error = new ThreadAgentResolutionError("t1", null, "no such thread");
  expect(error.message).toBe("Thread agent binding could not be resolved (thread=t1: no such thread)");
  // Keeps only the two fields that the check by name and code needs; the class is gone.
  const { name, code } = error;
  expect(ThreadAgentResolutionError.is({ name, code })).toBe(true);
  expect(AgentBindingImmutableError.is({ name, code })).toBe(false);
});
