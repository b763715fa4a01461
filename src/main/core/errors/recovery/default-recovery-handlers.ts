/*
 * Builds the handlers that turn an error from an outside service into advice, such as refreshing
 * credentials, waiting or retrying. In each one, matches picks errors by class, status or body
 * text, and handle answers with an action without carrying it out. The groups can overlap, as when
 * a 429 also speaks of a used-up quota, so the handlers carry priorities.
 */
import { AuthenticationError } from "../authentication-error.ts";
import { HttpError } from "../http-error.ts";
import { NetworkError } from "../network-error.ts";
import { RateLimitError } from "../rate-limit-error.ts";
import { HttpErrorPatternMatcher } from "./http-error-pattern-matcher.ts";
import type { RecoveryAction, RecoveryHandler } from "./recovery-handler.ts";

const QUOTA_EXCEEDED = new HttpErrorPatternMatcher([
  { status: 402 },
  {
    bodyContains: [
      "insufficient_quota",
      "quota exceeded",
      "exceeded your current quota",
      "credit balance",
      "billing hard limit",
      "usage limit",
    ],
  },
]);

const BATCH_TOO_LARGE = new HttpErrorPatternMatcher([
  {
    status: [400, 422],
    bodyContains: [
      "batch size",
      "too many inputs",
      "too many tokens",
      "maximum context length",
      "max tokens per request",
      "payload too large",
      "payload size exceeds",
    ],
  },
]);

const SLOW_TO_RECOVER = new HttpErrorPatternMatcher([
  { status: 529 },
  {
    bodyContains: ["overloaded", "at capacity", "maintenance", "temporarily unavailable", "model is loading"],
  },
]);

/** The advice for everything that outside services usually refuse. */
export function createDefaultRecoveryHandlers(): RecoveryHandler[] {
  return [
    {
      name: "auth",
      priority: 5,
      matches: (error) =>
        error instanceof AuthenticationError || (error instanceof HttpError && error.isAuthError),
      handle: async (error) =>
        advise(error instanceof AuthenticationError ? adviseOnAuth(error) : { type: "refresh_credentials" }),
    },
    {
      name: "quota-exceeded",
      priority: 8,
      // The body texts are not tied to a status here, so a quota message counts under other
      // statuses than 402 too.
      matches: (error) => error instanceof HttpError && QUOTA_EXCEEDED.match(error) !== undefined,
      handle: async (error) => advise(waitForQuota(error) ?? { type: "switch_provider" }),
    },
    {
      name: "rate-limit",
      priority: 10,
      matches: (error) =>
        error instanceof RateLimitError || (error instanceof HttpError && error.isRateLimited),
      // With a known wait of 5000 ms the advice is to wait that long; without one, 3 retries from
      // a base delay of 2000 ms.
      handle: async (error) => advise(waitForQuota(error) ?? backOff(3, 2000)),
    },
    {
      name: "batch-too-large",
      priority: 20,
      // Also takes a 429 that says the request is too large. The rate-limit handler leaves it out,
      // because waiting would not make the request smaller.
      matches: (error) =>
        error instanceof HttpError && (error.isTooLarge || BATCH_TOO_LARGE.match(error) !== undefined),
      // A batch of one cannot be halved, so it is skipped. An unknown batch size is still advised
      // to shrink.
      handle: async (_error, { batchSize }) =>
        advise(
          batchSize !== undefined && batchSize <= 1
            ? { type: "skip" }
            : { type: "reduce_batch", factor: 0.5 },
        ),
    },
    {
      name: "network-error",
      priority: 50,
      matches: (error) => error instanceof NetworkError,
      handle: async (error) => {
        // Name lookup and certificate failures seldom pass within seconds, so they get fewer
        // retries with a longer base delay.
        const isLasting = error instanceof NetworkError && (error.isDnsError || error.isTlsError);
        return advise(isLasting ? backOff(3, 5000) : backOff(5, 1000));
      },
    },
    {
      name: "server-error",
      priority: 50,
      matches: (error) => error instanceof HttpError && error.isServerError,
      handle: async (error) => {
        // matches has already limited this to statuses from 500 up, so these texts change the pace
        // of the retries, not whether there are any.
        const isSlow = error instanceof HttpError && SLOW_TO_RECOVER.match(error) !== undefined;
        return advise(isSlow ? backOff(5, 5000) : backOff(3, 1000));
      },
    },
  ];
}

function advise(action: RecoveryAction): { handled: true; action: RecoveryAction } {
  return { handled: true, action };
}

/**
 * What reaches the last line is permission_denied or unknown, where neither new credentials nor
 * configuration is known to help.
 */
function adviseOnAuth(error: AuthenticationError): RecoveryAction {
  if (error.isConfigurationError) return { type: "configure_credentials" };
  if (error.needsReauth) return { type: "refresh_credentials" };
  return { type: "abort", reason: `Authentication failed: ${error.reason}` };
}

function waitForQuota(error: unknown): RecoveryAction | undefined {
  const knowsWhen = error instanceof HttpError || error instanceof RateLimitError;
  // A wait of 0 counts as no wait given, so the caller's own fallback applies instead.
  return knowsWhen && error.retryAfterMs
    ? { type: "wait_for_quota", retryAfterMs: error.retryAfterMs }
    : undefined;
}

function backOff(maxRetries: number, baseDelayMs: number): RecoveryAction {
  return { type: "retry_with_backoff", strategy: "exponential", maxRetries, baseDelayMs };
}
