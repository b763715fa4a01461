export interface DomainError {
  readonly message: string;
  readonly code?: string;
}

/** How an action that a page runs is recorded as a run of its own. */
export interface RendererActionTraceConfig {
  readonly displayName: string;
  readonly model: string;
  sanitizeInput(input: unknown): unknown;
  sanitizeOutput(output: unknown): unknown;
  /** What the run's events hold of an answer. */
  summarizeToolResult(output: unknown): unknown;
  /** For answers that tell of a failure. */
  domainError(output: unknown): DomainError | undefined;
}
