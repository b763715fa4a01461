/** What the failure of a start-up step does to the start. */
export const ErrorSeverity = {
  /** Told to the user; the start ends. */
  FATAL: "fatal",
  /** The start ends and is tried once more. */
  RECOVERABLE: "recoverable",
  /** Told to the user; the start goes on without the step's work. */
  DEGRADED: "degraded",
  /** Only logged. */
  IGNORABLE: "ignorable",
} as const;

export type ErrorSeverity = (typeof ErrorSeverity)[keyof typeof ErrorSeverity];
