/** What the window asks of the stored events. */
export const EventStoreIpcChannel = {
  EVENTSTORE_QUERY_EVENTS: "eventstore:query-events",
  EVENTSTORE_GET_OPERATION: "eventstore:get-operation",
  EVENTSTORE_GET_EVENTS_BY_CORRELATION: "eventstore:get-events-by-correlation",
  EVENTSTORE_DIFF_RUNS: "eventstore:diff-runs",
} as const;
