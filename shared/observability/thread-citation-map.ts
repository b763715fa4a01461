export interface ThreadCitation {
  readonly sourceHandle: string;
  readonly blockId: string;
  readonly uri: string;
  readonly title?: string;
  readonly sourceType?: string;
  readonly sourceApp?: string;
  readonly date?: string;
  readonly rank?: number;
}

/** The sources of a conversation's latest answer. */
export interface ThreadCitationMap {
  readonly messageId: string;
  /** ISO-8601 text. */
  readonly capturedAt: string;
  readonly projectionVersion?: string;
  /** By the handles in the answer's text. */
  readonly entries: Readonly<Record<string, ThreadCitation>>;
}
