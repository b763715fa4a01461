/** What the window asks about how good an import was. */
export const FidelityIpcChannel = { GET_RESULTS: "fidelity:get-results" } as const;

/** The life of the analysis that follows each import. The window hears it under the same names. */
export const FidelityEventType = {
  ANALYSIS_STARTED: "fidelity:analysis-started",
  ANALYSIS_COMPLETED: "fidelity:analysis-completed",
  ANALYSIS_FAILED: "fidelity:analysis-failed",
} as const;

/** Something that belongs to an import, but takes longer than it, can be read now. */
export const OperationEventType = { ARTIFACTS_READY: "operation:artifacts-ready" } as const;
