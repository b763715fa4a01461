/** What the chat bot reports. The window hears it under the same names. */
export const TerminalEvent = {
  CONNECTED: "terminal:connected",
  DISCONNECTED: "terminal:disconnected",
  ERROR: "terminal:error",
  MESSAGE_RECEIVED: "terminal:messageReceived",
  LINK_COMPLETED: "terminal:linkCompleted",
  SETUP_CLEANUP: "terminal:setupCleanup",
} as const;
