import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import type { KestruneBusIntegration } from "../../../events/kestrune-bus-integration.ts";
import type { StepToolCall } from "../../../memory/journal/agent-step.ts";

export interface AnswerStream {
  readonly telemetry?:
    | Pick<KestruneBusIntegration, "publishTextDelta" | "publishReasoning" | "publishToolInvoke">
    | undefined;
  readonly stepNumber: number;
  /** Searches for tools are nothing that the user follows. */
  readonly metaToolNames: readonly string[];
}

/** What a model has said so far in one step. It is told on at once, and stays when the rest never comes. */
export class StreamedAnswer {
  readonly #stream: AnswerStream;
  readonly #calls = new Map<string, StepToolCall>();
  #text = "";
  #thoughts = "";

  constructor(stream: AnswerStream) {
    this.#stream = stream;
  }

  get text(): string {
    return this.#text;
  }

  get calls(): StepToolCall[] {
    return [...this.#calls.values()];
  }

  /** Thoughts are a beginning too. */
  get hasBegun(): boolean {
    return this.#thoughts !== "" || this.#text !== "" || this.#calls.size > 0;
  }

  /** How many tokens the model has probably written. */
  get tokenEstimate(): number {
    return estimateTokens(this.#thoughts + this.#text + JSON.stringify(this.calls));
  }

  addText(delta: string, partId: string): void {
    this.#text += delta;
    this.#stream.telemetry?.publishTextDelta(delta, this.#toOwnId(partId));
  }

  addThought(delta: string, partId: string): void {
    this.#thoughts += delta;
    this.#stream.telemetry?.publishReasoning(delta, this.#toOwnId(partId));
  }

  /** Each call is told once. */
  announce(call: StepToolCall): void {
    const { telemetry, stepNumber, metaToolNames } = this.#stream;
    if (this.#calls.has(call.toolCallId)) return;
    this.#calls.set(call.toolCallId, call);
    if (!metaToolNames.includes(call.toolName)) telemetry?.publishToolInvoke({ stepNumber, ...call });
  }

  // Models name the texts of each answer alike, and nothing may stand between two answers that anybody sees.
  #toOwnId(partId: string): string {
    return `${this.#stream.stepNumber}:${partId}`;
  }
}
