/*
 * Turns a provider's error, given as a record with a message or as a bare string, into a short
 * text in which recognized credentials are replaced.
 */
import { isRecord } from "../../../../../../shared/values.ts";

const MAX_CHARS = 200;

const CREDENTIALS: readonly RegExp[] = [
  /\b(api[-_ ]?key|(?:access|refresh|auth)[-_]?token|token|secret|password|authorization)["']?\s*[:=]\s*["']?(?:(?:Bearer|Basic)\s+)?[^\s"',;&}]+/gi,
  /\b(?:Bearer|Basic)\s+[\w.~+/=-]{8,}/gi,
  /\b(?:sk|pk|xai)[-_][\w*-]{8,}|\bAIza[\w*-]{8,}/g,
];

/** What a provider said of a failure, short and without keys. */
export function redactProviderError(error: unknown, fallback: string): string {
  const message = isRecord(error) ? error.message : error;
  if (typeof message !== "string") return fallback;
  // Replaced before the cut to 200 characters: a key cut in two might be too short for its pattern
  // and stay readable.
  const redacted = CREDENTIALS.reduce((text, pattern) => text.replace(pattern, hide), message);
  return redacted.slice(0, MAX_CHARS).trim() || fallback;
}

function hide(_match: string, keyOrOffset: string | number): string {
  // Only the first pattern has a group, so there the second argument is the key's name, and
  // elsewhere the match's offset, a number. "api_key=abc" becomes "api_key=<redacted>".
  return typeof keyOrOffset === "string" ? `${keyOrOffset}=<redacted>` : "<redacted>";
}
