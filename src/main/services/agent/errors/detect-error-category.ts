/*
 * Sorts a failure into one category by rules tried from first to last, where the first match wins.
 * A valid category on the failure itself ends the search; otherwise its code, message, name and
 * provider id are compared in lower case with the lists here. Because one failure often fits
 * several rules, moving a rule changes results even when its own test stays the same.
 */
import { ErrorCategory } from "../../../../../shared/agent/error-notification.ts";
import { PROVIDER_TYPES } from "../../../../../shared/models/model-info.ts";
import { textOf } from "../../../../../shared/values.ts";
import { readFailure } from "./failure.ts";
import { isNoOutputGeneratedError } from "./no-output-failure.ts";

// All are compared in lower case.
export const KNOWN_PROVIDER_TYPES: ReadonlySet<string> = new Set([...PROVIDER_TYPES, "lm-studio"]);
/**
 * Matched against the whole name, so each name stands here with and without its prefix.
 */
export const PROVIDER_ERROR_NAMES: ReadonlySet<string> = new Set([
  "ai_apicallerror",
  "apicallerror",
  "ai_nooutputgeneratederror",
  "nooutputgeneratederror",
]);
export const PROVIDER_MESSAGE_HINTS: readonly string[] = [
  "openai",
  "anthropic",
  "gemini",
  "lm-studio",
  "lm studio",
  "local-server",
  "local server",
  "ai_apicallerror",
  "apicallerror",
  "no output generated",
];
/**
 * Searched for within the message, which is how "socket hang up" is found even when the code, such
 * as ECONNRESET, doesn't contain "network".
 */
export const NETWORK_MESSAGE_HINTS: readonly string[] = [
  "timeout",
  "timed out",
  "fetch failed",
  "econnrefused",
  "econnreset",
  "enotfound",
  "socket hang up",
  "connection refused",
];

const CATEGORIES: ReadonlySet<unknown> = new Set(Object.values(ErrorCategory));

/** What a failure is about, by what it says of itself or else by its words. */
export function detectErrorCategory(thrown: unknown): ErrorCategory {
  const failure = readFailure(thrown);
  // A value outside the enum, such as "weather", is ignored and the search goes on.
  if (CATEGORIES.has(failure.category)) return failure.category as ErrorCategory;
  const [code, message, name, providerId] = [
    failure.code,
    failure.message,
    failure.name,
    failure.providerId,
  ].map((field) => textOf(field).toLowerCase()) as [string, string, string, string];
  const says = (...hints: readonly string[]) => hints.some((hint) => message.includes(hint));

  // Comes before the provider, so that "401 Unauthorized" from openai points to the key and not to
  // the provider in general.
  if (code.includes("auth") || says("unauthorized", "api key", "apikey")) return ErrorCategory.AUTH;
  // Comes before the network: "fetch failed" with the providerId "anthropic" is a provider's
  // failure, and without any provider sign it is one of the network.
  if (
    KNOWN_PROVIDER_TYPES.has(providerId) ||
    code.includes("provider") ||
    PROVIDER_ERROR_NAMES.has(name) ||
    isNoOutputGeneratedError(thrown) ||
    says(...PROVIDER_MESSAGE_HINTS)
  ) {
    return ErrorCategory.PROVIDER;
  }
  if (code.includes("network") || says(...NETWORK_MESSAGE_HINTS, "fetch")) return ErrorCategory.NETWORK;
  if (code.includes("config") || says("configuration")) return ErrorCategory.CONFIGURATION;
  // MODEL_GONE ends up here, since no earlier rule knows the word "model".
  if (code.includes("agent") || code.includes("model")) return ErrorCategory.AGENT;
  // Also the answer for undefined or a bare text, which offer no fields to compare.
  return ErrorCategory.EXECUTION;
}
