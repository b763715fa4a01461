/** What a conversation is told after the answer that promised it, as "agent:thread-updated" brings it. */
export interface LateAnswer {
  readonly executionId: string;
  readonly text: string;
  /** Of the answer that promised it. */
  readonly runExecutionId?: string;
}
