/** What the window asks the assistant. */
export const AgentIpcChannel = {
  /** Looks anew which models the server on this computer has. */
  REFRESH_LOCAL_SERVER: "agent:refresh-local-server",
  GET_LOCAL_SERVER_CONFIG: "agent:get-local-server-config",
  SET_LOCAL_SERVER_CONFIG: "agent:set-local-server-config",
  LIST_AGENTS: "agent:list-agents",
  CREATE_AGENT: "agent:create-agent",
  UPDATE_AGENT: "agent:update-agent",
  DELETE_AGENT: "agent:delete-agent",
} as const;

export const AgentRendererChannel = {
  /** Carries an `AgentStatus`. */
  STATUS_CHANGED: "agent:status-changed",
} as const;

export interface AgentStatus {
  /** Whether the assistant has no model to work with. */
  readonly isDegraded: boolean;
}
