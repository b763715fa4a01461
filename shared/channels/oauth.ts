/** What the window asks of the OAuth service. */
export const OAuthIpcChannel = {
  /** Gives the provider's sign-in address; `HANDLE_CALLBACK` ends the flow. */
  START_FLOW: "oauth:start-flow",
  START_FLOW_WITH_WINDOW: "oauth:start-flow-with-window",
  HANDLE_CALLBACK: "oauth:handle-callback",
  /** Signs out, of every provider when none is named. */
  REVOKE_ACCESS: "oauth:revoke-access",
  REFRESH_TOKEN: "oauth:refresh-token",
  GET_AUTH_STATUS: "oauth:get-auth-status",
  IS_AUTHENTICATED: "oauth:is-authenticated",
  GET_ACCESS_TOKEN: "oauth:get-access-token",
  LIST_PROVIDERS: "oauth:list-providers",
  GET_PROVIDER_INFO: "oauth:get-provider-info",
} as const;

/** The OAuth service's events on the bus. None holds a token. */
export const OAuthEventType = {
  SERVICE_INITIALIZED: "oauth:service-initialized",
  SERVICE_ERROR: "oauth:service-error",
  FLOW_STARTED: "oauth:flow-started",
  FLOW_COMPLETED: "oauth:flow-completed",
  FLOW_FAILED: "oauth:flow-failed",
  AUTHENTICATED: "oauth:authenticated",
  UNAUTHENTICATED: "oauth:unauthenticated",
  TOKEN_REFRESHED: "oauth:token-refreshed",
  TOKEN_REFRESH_FAILED: "oauth:token-refresh-failed",
  TOKEN_EXPIRED: "oauth:token-expired",
} as const;

/** Where the window hears of them. */
export const OAuthRendererChannel = {
  FLOW_UPDATES: "oauth:flow-updates",
  AUTH_UPDATES: "oauth:auth-updates",
  TOKEN_UPDATES: "oauth:token-updates",
} as const;
