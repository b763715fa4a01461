/** What the window asks of the bridge to AI programs. */
export const McpBridgeIpcChannel = {
  STATUS: "mcp:bridge:status",
  CONFIG: "mcp:bridge:config",
  START: "mcp:bridge:start",
  STOP: "mcp:bridge:stop",
  RESPOND_TO_ELICITATION: "mcp:elicitation:respond",
} as const;

/** What the bridge tells. The window hears most of it under the same names. */
export const McpBridgeEventType = {
  SERVER_STARTED: "mcp:server:started",
  SERVER_STOPPED: "mcp:server:stopped",
  CONNECTION_OPENED: "mcp:connection:opened",
  CONNECTION_CLOSED: "mcp:connection:closed",
  REQUEST_RECEIVED: "mcp:request:received",
  RESPONSE_SENT: "mcp:response:sent",
  /** An AI program gets something from a vault, with a `VaultReading`. */
  VAULT_READ: "mcp:vault:read",
  AUTH_FAILED: "mcp:auth:failed",
  TIMEOUT: "mcp:timeout",
  ERROR: "mcp:error",
  ELICITATION_RESOLVED: "mcp:elicitation:resolved",
  ELICITATION_CANCELLED: "mcp:elicitation:cancelled",
} as const;

export interface VaultReading {
  /** As the program calls itself. */
  readonly program?: string | undefined;
}

/** The feature flag that keeps the bridge on. */
export const MCP_BRIDGE_FLAG = "mcp-bridge-enabled";
