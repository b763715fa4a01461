import type { TimeLimit } from "./time-limit.ts";

interface RunningExecution {
  readonly depth: number;
  readonly parentId?: string;
  readonly abortSignal?: AbortSignal;
  readonly limit?: TimeLimit;
}

/** The actions that run just now, and which of them called which. */
export class RunningExecutions {
  readonly #running = new Map<string, RunningExecution>();

  /** How deep a call is that comes from this execution, or from nobody. */
  depthBelow(parentId: string | undefined): number {
    return parentId === undefined ? 0 : (this.#running.get(parentId)?.depth ?? 0) + 1;
  }

  /** Aborts when nobody waits for this execution any more. */
  signalOf(invocationId: string | undefined): AbortSignal | undefined {
    return invocationId === undefined ? undefined : this.#running.get(invocationId)?.abortSignal;
  }

  start(invocationId: string, execution: RunningExecution): void {
    this.#running.set(invocationId, execution);
  }

  end(invocationId: string): void {
    this.#running.get(invocationId)?.limit?.stop();
    this.#running.delete(invocationId);
  }

  /** Waits for a person. Meanwhile the time of the actions that caused the question stands still. */
  async waitForPerson<Answer>(parentId: string | undefined, wait: () => Promise<Answer>): Promise<Answer> {
    const limits = this.#limitsFrom(parentId);
    for (const limit of limits) limit.pause();
    try {
      return await wait();
    } finally {
      for (const limit of limits) limit.resume();
    }
  }

  #limitsFrom(invocationId: string | undefined): TimeLimit[] {
    const execution = invocationId === undefined ? undefined : this.#running.get(invocationId);
    if (!execution) return [];
    const above = this.#limitsFrom(execution.parentId);
    return execution.limit ? [execution.limit, ...above] : above;
  }
}
