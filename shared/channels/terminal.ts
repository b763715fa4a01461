/**
 * Names what the window asks of the chat bot, from starting and stopping it to linking and setup,
 * and the events that come back. Requests and events share the `terminal:` prefix, so no name may
 * stand in both maps. `START_BOT` is `terminal:start`: a key does not always spell its channel.
 */
export const TerminalIpcChannel = {
  GET_STATUS: "terminal:getStatus",
  START_BOT: "terminal:start",
  STOP_BOT: "terminal:stop",
  GET_CONFIG: "terminal:getConfig",
  VALIDATE_TOKEN: "terminal:validateToken",
  START_GATEKEEPER: "terminal:startGatekeeper",
  GENERATE_LINK_CODE: "terminal:generateLinkCode",
  GET_LINK_STATUS: "terminal:getLinkStatus",
  CANCEL_SETUP: "terminal:cancelSetup",
  GET_COMMANDS: "terminal:getCommands",
  OPEN_LOG: "terminal:openLog",
} as const;

/** What the chat bot reports. The window hears it under the same names. */
export const TerminalEvent = {
  CONNECTED: "terminal:connected",
  DISCONNECTED: "terminal:disconnected",
  ERROR: "terminal:error",
  MESSAGE_RECEIVED: "terminal:messageReceived",
  LINK_COMPLETED: "terminal:linkCompleted",
  SETUP_CLEANUP: "terminal:setupCleanup",
} as const;
