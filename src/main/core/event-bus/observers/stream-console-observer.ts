/*
 * Prints events as console lines with a time in front. onEvent applies the correlation filter
 * first, then #describe turns the event into no, one or two lines. Types without a wording of
 * their own end in #isShown, which decides by severity and type whether a general line appears.
 * The tracked ids and the show-all switch can change between events and take effect from the next
 * one.
 */
import type { BusEvent } from "../bus-event.ts";
import { SSEventType } from "../ss-event-type.ts";
import type { EventObserver } from "./event-observer.ts";

export interface StreamConsoleObserverOptions {
  /** Print only the correlation ids that are being tracked. */
  filterCorrelationIds?: boolean;
  /** Print events that no other rule shows. */
  showDebugEvents?: boolean;
}

/** The fields of streams and model calls that the console line needs. */
interface ModelCall {
  model?: string;
  phase?: string;
  duration?: number;
  totalChunks?: number;
  /**
   * Both spellings are read: a provider call prefers total_tokens and falls back to totalTokens, a
   * completed stream reads totalTokens only.
   */
  usage?: { totalTokens?: number; total_tokens?: number };
  toolCalls?: readonly { name: string }[];
  error?: { message?: string };
}

/**
 * Prints a short line for each step of model streams and model calls, for developers who attach it to the bus while they
 * work on them.
 */
export class StreamConsoleObserver implements EventObserver {
  readonly #options: StreamConsoleObserverOptions;
  /**
   * Ids stay until they are untracked, so whoever adds one has to remove it when the operation
   * ends.
   */
  readonly #activeCorrelationIds = new Set<string>();
  #showAllEvents = false;

  constructor(options: StreamConsoleObserverOptions = {}) {
    this.#options = options;
  }

  trackCorrelationId(id: string): void {
    this.#activeCorrelationIds.add(id);
  }

  untrackCorrelationId(id: string): void {
    this.#activeCorrelationIds.delete(id);
  }

  /** Suspends the filter by correlation id. */
  setShowAllEvents(show: boolean): void {
    // The tracked ids are kept meanwhile, so switching this off brings back the same filter.
    this.#showAllEvents = show;
  }

  async onEvent(event: BusEvent): Promise<void> {
    if (!this.#isFollowed(event)) return;
    // Cuts "2026-01-31T09:15:02.123Z" down to "09:15:02.123", which is UTC and not local time.
    const time = new Date(event.timestamp).toISOString().slice(11, 23);
    for (const line of this.#describe(event)) console.log(`[${time}] ${line}`);
  }

  /**
   * With the filter on and no id tracked, nothing is printed.
   */
  #isFollowed({ correlationId }: BusEvent): boolean {
    if (!this.#options.filterCorrelationIds || this.#showAllEvents) return true;
    return this.#activeCorrelationIds.has(correlationId);
  }

  /**
   * A case that returns has the last word, even with an empty list; one that breaks leaves the
   * event to the general rule below the switch.
   */
  #describe(event: BusEvent): string[] {
    const call = (event.data ?? {}) as ModelCall;
    switch (event.type) {
      case SSEventType.STREAM_STARTED:
        return [`📡 Streaming → Started (${call.model})`];
      case SSEventType.STREAM_CHUNK:
        // Without this case, chunks of severity "info" would each print a line, because #isShown
        // accepts "stream:" types.
        return [];
      case SSEventType.STREAM_COMPLETED:
        return describeCompletion(call);
      case SSEventType.STREAM_ERROR:
        return [`❌ Streaming Error: ${errorMessage(call)}`];
      case SSEventType.PROVIDER_CALLED:
        // Only a call without a phase goes on to the general rule. An unknown phase ends in
        // describeProviderCall, which prints nothing for it.
        if (call.phase) return describeProviderCall(call);
        break;
      case SSEventType.ERROR_OCCURRED:
        if (event.category === "provider") return [`❌ OpenAI API Error: ${errorMessage(call)}`];
        break;
    }
    return this.#isShown(event) ? [describeOther(event)] : [];
  }

  /**
   * The order matters, as the first matching rule decides. A "work:failed" event of severity
   * "debug" is refused by the second rule and never gets to showDebugEvents; an "error" is shown
   * whatever its type.
   */
  #isShown({ type, severity }: BusEvent): boolean {
    if (severity === "error") return true;
    if (["completed", "failed", "stream:"].some((part) => type.includes(part))) return severity === "info";
    if (type.startsWith("system:")) return severity === "info" || severity === "warning";
    return this.#options.showDebugEvents ?? false;
  }
}

/**
 * The line on tools is added only if at least one was called.
 */
function describeCompletion({ duration, totalChunks, usage, toolCalls = [] }: ModelCall): string[] {
  const tokens = usage?.totalTokens ?? 0;
  return [
    `✅ Streaming ← Complete (${duration}ms, ${totalChunks} chunks, ${tokens} tokens)`,
    ...(toolCalls.length > 0
      ? [`🔧 Tool calls collected: ${toolCalls.map(({ name }) => name).join(", ")}`]
      : []),
  ];
}

/**
 * Without a model name the line reads "Sending request to model...".
 */
function describeProviderCall({ phase, model = "model", duration, usage }: ModelCall): string[] {
  switch (phase) {
    case "api_call_start":
      return [`🚀 OpenAI API → Sending request to ${model}...`];
    case "api_call_success": {
      const tokens = usage?.total_tokens ?? usage?.totalTokens ?? 0;
      return [`✅ OpenAI API ← Response received (${duration}ms, ${tokens} tokens)`];
    }
    case "streaming_api_call_start":
      return [`🚀 OpenAI API → Starting stream from ${model}...`];
    default:
      return [];
  }
}

/**
 * Pads the columns so that lines align; longer names are not cut and push the rest to the right.
 * Severities other than "error", warnings included, print as INFO.
 */
function describeOther({ type, category, severity }: BusEvent): string {
  const word = severity === "error" ? "ERROR" : "INFO";
  return `${word}    ${category.padEnd(12)} ${type.padEnd(20)}`;
}

function errorMessage({ error }: ModelCall): string {
  return error?.message ?? "Unknown error";
}
