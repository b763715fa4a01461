/*
 * Checks how failures of model requests are classified, worded and stripped of keys. Most cases
 * build an error of the AI library, pass it through explainModelFailure and compare the kind or
 * the exact sentence that comes back. Tables cover the many wordings of the providers; single
 * tests cover retries, length limits, the conversation's variant and errors that must pass through
 * untouched.
 */
import { APICallError, JSONParseError, RetryError, TypeValidationError } from "ai";
import { expect, it } from "vitest";
import { AnswerCutOffError } from "../providers/answer-cut-off-error.ts";
import { explainInConversation, explainModelFailure, ModelCallError } from "./model-call-error.ts";

/**
 * A made-up key that answered puts into the request's values, and some cases into the service's
 * words as well. It must not turn up in any result.
 */
const KEY = "sk-marked-7f3a9c51";
const SERVER_MODEL = { providerId: "local-server", modelId: "qwen3-8b" };

/**
 * A string becomes both the error's message and its response body. An object leaves the message at
 * "Failed", so the test passes only if the body is read. An undefined status is left out, as when
 * no answer came.
 */
function answered(statusCode: number | undefined, error: string | object, cause?: unknown) {
  const message = typeof error === "string" ? error : "Failed";
  return new APICallError({
    message,
    url: "https://api.example.org",
    requestBodyValues: { input: KEY },
    responseBody: JSON.stringify({ error }),
    ...(statusCode !== undefined && { statusCode }),
    cause,
  });
}

// Many rows have words that contradict the status. A 429 with insufficient_quota is an empty
// account because hints are tried before the status map, while the 429 that asks to retry in 32 s
// matches no hint and falls to the map's rate-limit. "Request too large" wins over
// rate_limit_exceeded since size is tested before the hints. In the last row, status 200 decides
// nothing, and the code is found two causes deep.
it.each<[string, string, unknown]>([
  ["wrong-key", "openai", answered(401, { code: "invalid_api_key" })],
  ["wrong-key", "google", answered(400, "API key not valid. Please pass a valid API key.")],
  ["wrong-key", "xai", answered(400, `Incorrect API key provided: ${KEY}`)],
  ["empty-account", "openai", answered(429, { code: "insufficient_quota" })],
  ["empty-account", "anthropic", answered(400, "Your credit balance is too low to access the API.")],
  ["too-long", "openai", answered(400, { code: "context_length_exceeded" })],
  ["too-long", "anthropic", answered(400, "prompt is too long: 210000 tokens > 200000 maximum")],
  [
    "too-long",
    "google",
    answered(400, "The input token count (1200000) exceeds the maximum number allowed."),
  ],
  [
    "too-long",
    "local-server",
    answered(400, "The model is loaded with context length of only 4096 tokens, which is not enough."),
  ],
  ["too-long", "local-server", new Error("The prompt is too large (n_keep: 5000 >= n_ctx: 4096)")],
  ["too-long", "local-server", new Error("prompt too long; exceeded max context length by 12 tokens")],
  ["too-long", "anthropic", answered(413, "Request exceeds the maximum size")],
  [
    "too-long",
    "openai",
    answered(429, {
      message: "Request too large for gpt-5: Limit 30000, Requested 50000. The input must be reduced.",
      code: "rate_limit_exceeded",
    }),
  ],
  ["too-long", "local-gemma", new Error("LOCAL_GEMMA_INPUT_TOO_LARGE: 28963 tokens leave no room")],
  ["rate-limit", "google", answered(429, "You exceeded your current quota. Please retry in 32 s.")],
  ["unknown-model", "anthropic", answered(404, { type: "not_found_error", message: "model: claude-9" })],
  ["unknown-model", "openai", answered(403, { code: "model_not_found" })],
  ["provider-down", "anthropic", answered(529, { type: "overloaded_error" })],
  ["no-connection", "openai", answered(undefined, "Cannot connect to API", { code: "ENOTFOUND" })],
  ["no-connection", "openai", answered(200, "terminated", { cause: { code: "UND_ERR_SOCKET" } })],
])("It says %s of %s", (kind, providerId, thrown) => {
  const error = explainModelFailure(thrown, { providerId, modelId: "model-1" });
  expect(error).toBeInstanceOf(ModelCallError);
  expect(error).toMatchObject({ kind, providerId });
  const { message, stack } = error as ModelCallError;
  // An error's message and stack aren't enumerable, so JSON.stringify skips them and they are
  // listed separately.
  expect(JSON.stringify([error, message, stack])).not.toContain(KEY);
});

it("says how to get a key for Gemini where Google has it switched off", () => {
  const off = "Gemini API has not been used in project 12 before or it is disabled. Enable it by visiting …";
  // No hint matches these words, so 403 makes it a wrong key. The words then select Google's
  // special advice ahead of the general one about a refused key.
  const thrown = answered(403, { code: 403, message: off, status: "PERMISSION_DENIED" });
  expect(explainModelFailure(thrown, { providerId: "google", modelId: "m" })).toMatchObject({
    userMessage: expect.stringContaining("Make a new key in Google AI Studio"),
  });
});

it("finds the trouble behind several attempts", () => {
  // The library's RetryError offers its last error as lastError, and that one is classified
  // instead of the wrapper.
  const errors = [answered(429, "Rate limit reached")];
  const error = new RetryError({ message: "Failed after 3 attempts", reason: "maxRetriesExceeded", errors });
  expect(explainModelFailure(error, { providerId: "openai", modelId: "m" })).toMatchObject({
    code: "RATE_LIMIT_EXCEEDED",
    retryable: true,
  });
});

const STOPPED = "model runner has unexpectedly stopped";
/**
 * The exact sentence for an unclear failure of the local server. Each wrapping of the same words
 * below has to come down to it, without a doubled full stop or leftover JSON.
 */
const REPORTED = `The local model server reported: “${STOPPED}”. Try again, or choose another model.`;
const UNREADABLE =
  "The local model server sent something that Kestrune can’t read. Try again, or choose another model.";

/**
 * A reply that was JSON but not of the expected shape. The validator's own text in the cause must
 * not reach the user.
 */
const unreadable = (value: unknown) =>
  new TypeValidationError({ value, cause: new Error('[{"code":"invalid_union"}]') });
/** An answer that reads like one until somebody looks inside. */
const sent = (responseBody: string) =>
  new APICallError({
    message: "Invalid JSON response",
    url: "http://localhost:1234",
    requestBodyValues: {},
    statusCode: 200,
    responseBody,
    cause: new JSONParseError({ text: responseBody, cause: new SyntaxError("Unexpected token") }),
  });

// A 500 with words from a model server is quoted, whereas a 500 with an empty error object becomes
// the general outage sentence. What follows "pos 19" is dropped, as it quotes the model's output.
// "rate limit" inside choices is part of an answer, so it must not be classified as a limit.
it.each<[unknown, string]>([
  [unreadable({ error: STOPPED }), REPORTED],
  [sent(`data: {"error":"${STOPPED}"}\n\n`), REPORTED],
  [answered(500, `${STOPPED}.`), REPORTED],
  [answered(400, { message: `Upstream: {"error":{"message":"${STOPPED}"}}` }), REPORTED],
  [new Error(`${STOPPED} - {'code': 7}`), REPORTED],
  [
    answered(500, "Failed to parse input at pos 19: <think>Ada has"),
    REPORTED.replace(STOPPED, "Failed to parse input at pos 19"),
  ],
  [unreadable({ choices: [{ text: "rate limit" }] }), UNREADABLE],
  [sent("<html>Welcome</html>"), UNREADABLE],
  [
    answered(500, {}),
    "The local model server has trouble answering at the moment. Try again a little later.",
  ],
])("tells what it doesn't know in the service's words: %#", (thrown, message) => {
  expect(explainModelFailure(thrown, SERVER_MODEL)).toMatchObject({ message });
});

it("shows no keys and no long texts of services", () => {
  // The repeated word alone makes 792 characters, and no hint matches, so the service's words are
  // quoted in the message.
  const { message } = explainModelFailure(
    answered(400, `The key ${KEY} may not do this. ${"Really. ".repeat(99)}`),
    SERVER_MODEL,
  ) as ModelCallError;
  // Without this, a message that dropped the service's words altogether would pass too.
  expect(message).toContain("may not do this");
  expect(message).not.toContain(KEY);
  // The bound includes the sentence around the quotation, so the quoted part has to be cut well
  // below it.
  expect(message.length).toBeLessThan(300);
});

it("tells what to do about what is too long, and in a conversation more", () => {
  // Built without details, so the text depends on kind and model alone. The advice about the
  // server's context is added for local-server only.
  const failure = new ModelCallError("too-long", SERVER_MODEL);
  expect(failure.message).toBe(
    "This is longer than what qwen3-8b can take. Choose a model that takes more. You can also give it a larger context in its server.",
  );
  // The pattern is anchored at both ends: the conversation's text replaces the first one, yet
  // keeps the server advice as its last sentence.
  expect(explainInConversation(failure)).toMatchObject({
    message: expect.stringMatching(/^This conversation.*\/compact.*larger context in its server\.$/),
  });
});

it("leaves alone what somebody has stopped, and what says itself what to do", () => {
  for (const thrown of [new DOMException("Stopped", "AbortError"), new AnswerCutOffError()]) {
    // Identity is compared, so a wrapped or copied error would fail.
    expect(explainModelFailure(thrown, SERVER_MODEL)).toBe(thrown);
  }
});
