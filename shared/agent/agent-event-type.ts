/** The agent's live events for the window and for listeners in the main part. */
export const AgentEventType = {
  STREAM_CHUNK: "agent:stream-chunk",
  STREAM_REASONING: "agent:stream-reasoning",
  STREAM_TOOL_CALL: "agent:stream-tool-call",
  STREAM_COMPLETE: "agent:stream-complete",
  STREAM_ERROR: "agent:stream-error",
  STREAM_ABORTED: "agent:stream-aborted",
  TOOL_EXECUTED: "agent:tool-executed",
  STEP_STARTED: "agent:step-started",
  STEP_FINISHED: "agent:step-finished",
  EXECUTION_QUEUED: "agent:execution-queued",
  EXECUTION_STARTED: "agent:execution-started",
  EXECUTION_COMPLETED: "agent:execution-completed",
  EXECUTION_FAILED: "agent:execution-failed",
  EXECUTION_CANCELLED: "agent:execution-cancelled",
  EXECUTION_PAUSED: "agent:execution-paused",
  EXECUTION_RESUMED: "agent:execution-resumed",
  THREAD_UPDATED: "agent:thread-updated",
  MEMORY_CLEARED: "agent:memory-cleared",
} as const;

/**
 * The union of the values, not of the keys: "agent:stream-chunk" fits, "STREAM_CHUNK" doesn't. It
 * shares its name with the object, so one import can serve for both, unless it is an `import
 * type`, which leaves the object unusable at run time. New entries join the union by themselves.
 */
export type AgentEventType = (typeof AgentEventType)[keyof typeof AgentEventType];
