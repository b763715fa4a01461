import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";

/** What came of the calls that a model has proposed in one step: in the end exactly one result for each. */
export class StepToolResults {
  readonly #calls: readonly StepToolCall[];
  readonly #results = new Map<string, StepToolResult>();

  constructor(calls: readonly StepToolCall[]) {
    this.#calls = calls;
  }

  /** In the order of the calls. */
  get all(): StepToolResult[] {
    const ids = new Set(this.#calls.map(({ toolCallId }) => toolCallId));
    return [...ids].flatMap((toolCallId) => this.#results.get(toolCallId) ?? []);
  }

  add(result: StepToolResult): void {
    this.#results.set(result.toolCallId, result);
  }

  /** For calls that were cut short or never made. Only the first of them has taken any time. Gives those it has added. */
  fillMissingToolResults(position: number, durationMs: number, error: string): StepToolResult[] {
    return this.#calls.slice(position).flatMap(({ toolCallId, toolName }, index) => {
      if (this.#results.has(toolCallId)) return [];
      const result = { toolCallId, toolName, result: null, durationMs: index === 0 ? durationMs : 0, error };
      this.add(result);
      return [result];
    });
  }
}
