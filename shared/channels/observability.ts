/** What the window asks about a conversation's runs. */
export const ObservabilityIpcChannel = {
  QUICK_STATS: "observability:quick-stats",
  DASHBOARD: "observability:dashboard",
  CITATION_MAP: "observability:citation-map",
  ACTIVITY_FEED: "observability:activity-feed",
} as const;
