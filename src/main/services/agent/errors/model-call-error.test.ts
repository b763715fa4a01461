import { APICallError, RetryError } from "ai";
import { expect, it } from "vitest";
import { explainModelFailure, ModelCallError } from "./model-call-error.ts";

const KEY = "sk-marked-7f3a9c51";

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
  const { message, userMessage } = error as ModelCallError;
  expect(JSON.stringify([error, message, userMessage, String((error as Error).stack)])).not.toContain(KEY);
});

it("finds the trouble behind several attempts", () => {
  const errors = [answered(429, "Rate limit reached")];
  const error = new RetryError({ message: "Failed after 3 attempts", reason: "maxRetriesExceeded", errors });
  expect(explainModelFailure(error, { providerId: "openai", modelId: "m" })).toMatchObject({
    code: "RATE_LIMIT_EXCEEDED",
    retryable: true,
  });
});

it("leaves everything else as it is", () => {
  for (const thrown of [
    new Error("The tool failed"),
    answered(400, "Unsupported parameter"),
    answered(403, { code: "unsupported_country_region_territory" }),
    undefined,
  ]) {
    expect(explainModelFailure(thrown, { providerId: "openai", modelId: "m" })).toBe(thrown);
  }
});
