/** The agent didn't answer in time. */
export class AgentTimeoutError extends Error {
  readonly code = "AGENT_TIMEOUT";
  readonly timeoutMs: number;

  constructor(timeoutMs: number) {
    super(`The agent did not answer within ${timeoutMs} ms`);
    this.name = "AgentTimeoutError";
    this.timeoutMs = timeoutMs;
  }
}
