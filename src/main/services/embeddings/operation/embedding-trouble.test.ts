/*
 * Runs one error per row through nameEmbeddingTrouble and covers both of its ways: by error code
 * or class first, then by the first message pattern that fits, with unknown where none does.
 */
import { expect, it } from "vitest";
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { TextsLimitedError } from "../providers/gemini-allowance.ts";
import { SecureStorageLockedError } from "../query/secure-storage-locked-error.ts";
import { nameEmbeddingTrouble } from "./embedding-trouble.ts";

// The two connection rows already fit at "Cannot connect", whatever code follows. "Rate limit
// reached" fits none of the first three patterns and is told by the fourth, so these rows also
// hold the order of the patterns in place.
it.each([
  [new SecureStorageLockedError("openai", "api-token:openai"), "keyring-locked"],
  [new AuthenticationError("API key not configured", "not_configured"), "key-missing"],
  [new AuthenticationError("Incorrect API key provided", "invalid"), "key-refused"],
  [new Error("You exceeded your current quota, please check your plan"), "quota-used-up"],
  [new TextsLimitedError(1000), "texts-limited"],
  [new Error("Cannot connect to API: connect ECONNREFUSED 127.0.0.1:1"), "service-unreachable"],
  [new Error("Cannot connect to API: getaddrinfo ENOTFOUND example"), "service-unreachable"],
  [new Error("The operation was aborted due to timeout"), "service-unreachable"],
  [new Error("Rate limit reached for text-embedding-3-small"), "service-busy"],
  [new Error("LOCAL_LLAMA_LOAD_ERROR: Failed to load model"), "model-unusable"],
  [new Error("Something else"), "unknown"],
])("%s is told as %s", (error, trouble) => {
  expect(nameEmbeddingTrouble(error)).toBe(trouble);
});
