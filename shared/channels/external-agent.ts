/** What the window asks of the assistants that other makers' programs bring. */
export const ExternalAgentIpcChannel = {
  LIST_INSTANCES: "external-agent:list-instances",
  UPSERT_INSTANCE: "external-agent:upsert-instance",
  PROBE_INSTANCE: "external-agent:probe-instance",
  GET_STATUS: "external-agent:get-status",
  START_TURN: "external-agent:start-turn",
  CANCEL_TURN: "external-agent:cancel-turn",
  LIST_ACTIVE_TURNS: "external-agent:list-active-turns",
  RECORD_CONSENT: "external-agent:record-consent",
  REVOKE_CONSENT: "external-agent:revoke-consent",
  LIST_CONSENTS: "external-agent:list-consents",
} as const;

export const ExternalAgentRendererChannel = {
  /** A program has begun to answer. What follows comes on the channels of streams. */
  TURN_STARTED: "agent:external-turn-started",
  /** Carries an `ExternalRuntimeProbe`. */
  RUNTIME_STATUS: "agent:external-runtime-status",
} as const;
