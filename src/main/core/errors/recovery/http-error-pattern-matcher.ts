/*
 * Finds the first pattern in a given order that fits an HTTP error's status, body text and
 * headers, and answers it with the keyword that was found. The body text is worked out once per
 * error and shared by the patterns tried.
 */
import type { HttpError } from "../http-error.ts";

/** Everything that a pattern states must hold. */
export interface HttpErrorPattern {
  readonly status?: number | readonly number[];
  readonly bodyContains?: readonly string[];
  readonly bodyMatches?: RegExp;
  readonly headerContains?: Readonly<Record<string, string>>;
}

export interface HttpErrorMatch {
  readonly pattern: HttpErrorPattern;
  readonly matchedKeyword?: string;
}

const MAX_BODY_CHARS = 10_000;

/** Recognises a service's failures by what its answer says. */
export class HttpErrorPatternMatcher {
  readonly #patterns: readonly HttpErrorPattern[];

  constructor(patterns: readonly HttpErrorPattern[]) {
    this.#patterns = patterns;
  }

  match(error: HttpError): HttpErrorMatch | undefined {
    const body = bodyTextOf(error);
    for (const pattern of this.#patterns) {
      const match = matchPattern(pattern, error, body);
      if (match) return match;
    }
    return undefined;
  }
}

function matchPattern(pattern: HttpErrorPattern, error: HttpError, body: string): HttpErrorMatch | undefined {
  const { status, bodyContains = [], bodyMatches, headerContains = {} } = pattern;
  // Wrapping and flattening lets a single status such as 429 and a list such as [429, 503] go
  // through the same lookup.
  if (status !== undefined && ![status].flat().includes(error.status)) return undefined;
  const lowerCaseBody = body.toLowerCase();
  const matchedKeyword = bodyContains.find((keyword) => lowerCaseBody.includes(keyword.toLowerCase()));
  if (bodyContains.length > 0 && matchedKeyword === undefined) return undefined;
  // Unlike test, search ignores lastIndex, so a global expression gives the same answer on
  // repeated use.
  if (bodyMatches && body.search(bodyMatches) < 0) return undefined;
  const headersHold = Object.entries(headerContains).every(([name, text]) =>
    error.headers?.get(name)?.toLowerCase().includes(text.toLowerCase()),
  );
  if (!headersHold) return undefined;
  return { pattern, ...(matchedKeyword !== undefined && { matchedKeyword }) };
}

function bodyTextOf(error: HttpError): string {
  // Text past the limit is not searched.
  return (error.getErrorMessage() ?? writeBody(error.body)).slice(0, MAX_BODY_CHARS);
}

function writeBody(body: unknown): string {
  if (typeof body === "string") return body;
  try {
    // Stringifying undefined gives undefined, and a cyclic body throws; both end as empty text.
    return JSON.stringify(body) ?? "";
  } catch {
    return "";
  }
}
