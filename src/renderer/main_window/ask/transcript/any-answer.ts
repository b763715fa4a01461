/** An answer of the assistant, as the place that shows it knows it. */
export interface AnyAnswer {
  readonly threadId: string;
  /** With the names of its sources. Empty where it says nothing. */
  readonly text: string;
  /** Absent where nothing is kept of how it came about. */
  readonly executionId?: string | undefined;
  /** Absent where the question can't be asked again. */
  readonly onAskAgain?: (() => void) | undefined;
}
