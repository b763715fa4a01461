/** A file that was attached to a question, or that an agent has written. */
export interface ConversationFile {
  readonly name: string;
  /** Where it lies on this computer. */
  readonly path: string;
  readonly mimeType: string | null;
  readonly sizeBytes: number | null;
  /** Milliseconds since the epoch. */
  readonly changedAt: number;
}

export interface AttachedFile extends ConversationFile {
  /** Base64 text. */
  readonly data: string;
}
