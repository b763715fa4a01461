/**
 * What a conversation is told after the answer that promised it, as "agent:thread-updated" names it. Its words can be too
 * many for an event: they stand in the conversation by then.
 */
export interface LateAnswer {
  readonly executionId: string;
  /** Of the answer that promised it. */
  readonly runExecutionId?: string;
}
