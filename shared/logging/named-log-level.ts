/** The levels that a person can choose and a named logger offers. */
export const NAMED_LOG_LEVELS = ["error", "warn", "info", "debug"] as const;

export type NamedLogLevel = (typeof NAMED_LOG_LEVELS)[number];
