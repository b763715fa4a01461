/** How a request to the embedded utility model fares, from its admission to its end. */
export const LocalUtilityEventType = {
  REQUEST_ACCEPTED: "local-utility.request.accepted",
  QUEUE_REJECTED: "local-utility.queue.rejected",
  METADATA_INSPECTED: "local-utility.metadata.inspected",
  METADATA_FAILED: "local-utility.metadata.failed",
  COMPATIBILITY_CLASSIFIED: "local-utility.compatibility.classified",
  DIAGNOSTIC: "local-utility.diagnostic",
  GENERATION_STARTED: "local-utility.generation.started",
  GENERATION_RESULT: "local-utility.generation.result",
  PARSING_RESULT: "local-utility.parsing.result",
  TERMINAL: "local-utility.terminal",
} as const;
