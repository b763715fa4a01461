/** What the window asks about the time that somebody spends searching. */
export const SessionIpcChannel = {
  START_SESSION: "session:start-session",
  END_SESSION: "session:end-session",
  GET_CURRENT_SESSION: "session:get-current-session",
  GET_SESSION_HISTORY: "session:get-session-history",
  GET_SESSION_STATS: "session:get-session-stats",
  EXTEND_SESSION: "session:extend-session",
} as const;

export const SessionEventType = {
  SERVICE_INITIALIZED: "session:service-initialized",
  SERVICE_ERROR: "session:service-error",
  SESSION_STARTED: "session:session-started",
  SESSION_ENDED: "session:session-ended",
  SESSION_EXTENDED: "session:session-extended",
  SESSION_EXPIRED: "session:session-expired",
  SESSION_IDLE: "session:session-idle",
  SESSION_ACTIVITY: "session:session-activity",
} as const;

/** What the window tells about searches, and asks about earlier ones. */
export const SearchIpcChannel = {
  TRACK_SEARCH: "search:track-search",
  TRACK_CLICK: "search:track-click",
  TRACK_SUCCESS: "search:track-success",
  GET_RECENT_SEARCHES: "search:get-recent-searches",
  GET_POPULAR_SEARCHES: "search:get-popular-searches",
  GET_INSIGHTS: "search:get-insights",
  CLEAR_CACHE: "search:clear-cache",
  /** The earlier searches in a vault by the session that they belong to. */
  GET_EARLIER_SEARCHES: "search:get-earlier-searches",
  FORGET_SEARCHES: "search:forget-searches",
} as const;

/** Retired: the tables of the window have channels of their own. */
export const WidgetIpcChannel = {
  GET_TIMELINE: "widget:get-timeline",
  GET_DATASTORE_ROOT: "widget:get-datastore-root",
  GET_DATASTORE_FOCUS: "widget:get-datastore-focus",
  GET_BLOCK_DATE_RANGE: "widget:get-block-date-range",
  GET_FOCUS: "widget:get-focus",
  DB_SEARCH: "widget:db-search",
} as const;

export const SearchEventType = {
  SERVICE_INITIALIZED: "search:service-initialized",
  SERVICE_ERROR: "search:service-error",
  CACHE_HIT: "search:cache-hit",
  CACHE_MISS: "search:cache-miss",
  SEARCH_TRACKED: "search:search-tracked",
  CLICK_TRACKED: "search:click-tracked",
  SUCCESS_TRACKED: "search:success-tracked",
  INSIGHTS_GENERATED: "search:insights-generated",
  CACHE_UPDATED: "search:cache-updated",
} as const;

export const SearchRendererChannel = { SEARCH_UPDATES: "search:search-updates" } as const;
