/** How one bot works. */
export interface TerminalConfig {
  readonly botToken: string;
  /** Without an owner nobody is answered. */
  readonly authorizedUserId: number | null;
  /** In seconds. */
  readonly pollingTimeout: number;
  /** The quiet time after which gathered texts become one prompt. */
  readonly debounceWindowMs: number;
  /** Holds for engines that don't time themselves. */
  readonly agentTimeoutMs: number;
  readonly searchResultLimit: number;
  /** Pending updates per chat; 0 sets no limit. */
  readonly maxQueueDepth: number;
  readonly dedupeCacheTtlMs: number;
  readonly fragmentCoalesceWindowMs: number;
  /** Updates per sender and minute. */
  readonly inboundRateLimit: number;
}

export const TERMINAL_CONFIG_DEFAULTS = {
  pollingTimeout: 30,
  debounceWindowMs: 800,
  agentTimeoutMs: 60_000,
  searchResultLimit: 5,
  maxQueueDepth: 50,
  dedupeCacheTtlMs: 5 * 60_000,
  fragmentCoalesceWindowMs: 1_500,
  // People can forward a hundred messages at once.
  inboundRateLimit: 120,
} as const satisfies Omit<TerminalConfig, "botToken" | "authorizedUserId">;
