/** Whether the maker lets its subscriptions pay for answers in other applications, as far as was found out. */
export interface ClaudeSubscriptionPolicySource {
  readonly status: "permitted" | "disabled_by_policy" | "unknown_needs_refresh";
  /** Milliseconds since the epoch. */
  readonly reviewedAt: number;
  readonly staleAfterMs: number;
  readonly [detail: string]: unknown;
}

export interface ClaudeSubscriptionPolicy extends ClaudeSubscriptionPolicySource {
  readonly diagnosticCode?: string;
  readonly recoverable: boolean;
}

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * Nobody has had this confirmed by the maker, which the user is told before the first answer. To be looked at again before
 * each release, which brings the answer along.
 */
const BUILT_IN_SOURCE: ClaudeSubscriptionPolicySource = {
  status: "permitted",
  basis: "assumed",
  reviewedAt: Date.UTC(2026, 11, 31),
  staleAfterMs: 365 * DAY_MS,
};

const DIAGNOSTIC_CODES = {
  permitted: undefined,
  disabled_by_policy: "claude_subscription_policy_disabled",
  unknown_needs_refresh: "claude_subscription_policy_needs_refresh",
} as const;

export class ClaudeSubscriptionPolicyGate {
  readonly #policySource: ClaudeSubscriptionPolicySource;
  readonly #now: () => number;

  constructor({
    policySource = BUILT_IN_SOURCE,
    now = Date.now,
  }: { readonly policySource?: ClaudeSubscriptionPolicySource; readonly now?: () => number } = {}) {
    this.#policySource = policySource;
    this.#now = now;
  }

  /** What holds now: an answer that is too old counts as none. */
  resolve(): ClaudeSubscriptionPolicy {
    const source = this.#policySource;
    const { status, reviewedAt, staleAfterMs } = source;
    if (this.#now() - reviewedAt > staleAfterMs) {
      return {
        ...source,
        status: "unknown_needs_refresh",
        recoverable: true,
        diagnosticCode: "claude_subscription_policy_source_stale",
      };
    }
    const diagnosticCode = DIAGNOSTIC_CODES[status];
    return {
      ...source,
      recoverable: status !== "disabled_by_policy",
      ...(diagnosticCode && { diagnosticCode }),
    };
  }

  isSubscriptionUseAllowed(): boolean {
    return this.resolve().status === "permitted";
  }

  async assertCanStartSubscriptionRun(): Promise<void> {
    const { status } = this.resolve();
    if (status === "permitted") return;
    throw new Error(
      status === "unknown_needs_refresh"
        ? "Claude subscription-backed runtime policy source is stale"
        : "Claude subscription-backed runtime is policy disabled",
    );
  }
}
