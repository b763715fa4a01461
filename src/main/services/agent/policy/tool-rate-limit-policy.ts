import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

/** Keeps a run from calling one tool over and over. */
export class ToolRateLimitPolicy implements ToolSecurityPolicy {
  static readonly CALLS_PER_EXECUTION = 20;

  readonly id = "tool-rate-limit";
  readonly name = "Tool Rate Limiter";
  readonly description = "Limits tool invocations per execution.";
  readonly #limit: number;
  readonly #calls = new Map<string, number>();

  constructor(limit = ToolRateLimitPolicy.CALLS_PER_EXECUTION) {
    this.#limit = limit;
  }

  async check(
    toolId: string,
    _input: unknown,
    { executionId }: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    if (!executionId) return { allowed: true };
    const key = `${executionId}:${toolId}`;
    const calls = (this.#calls.get(key) ?? 0) + 1;
    this.#calls.set(key, calls);
    if (calls <= this.#limit) return { allowed: true };
    return { allowed: false, reason: `Tool '${toolId}' exceeded ${this.#limit} invocations` };
  }

  /** The counts of a run are kept until its end is told here. */
  clearExecution(executionId: string): void {
    for (const key of this.#calls.keys()) {
      if (key.startsWith(`${executionId}:`)) this.#calls.delete(key);
    }
  }
}
