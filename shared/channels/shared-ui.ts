/** Window channels on which events arrive in addition to the channel of their own. */
export const SharedUiChannel = {
  NOTIFICATIONS_ERROR: "ui:notifications:error",
  NOTIFICATIONS_WARNING: "ui:notifications:warning",
  ACTIVITY_FEED: "ui:activity:feed",
  /** In development only. */
  DEBUG_EVENTS: "ui:debug:events",
} as const;

export type SharedUiChannel = (typeof SharedUiChannel)[keyof typeof SharedUiChannel];
