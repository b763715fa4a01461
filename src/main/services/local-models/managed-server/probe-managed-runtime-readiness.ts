import { isRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import { wait } from "../../../libs/wait.ts";
import type { ManagedRuntimeAuth } from "./create-managed-runtime-security-policy.ts";
import { readHealth, type ServerHealth } from "./read-health.ts";

export interface ReadinessInput {
  readonly baseUrl: string;
  readonly auth: ManagedRuntimeAuth;
  readonly expectedModelId: string;
  readonly timeoutMs: number;
  readonly pollIntervalMs?: number;
  readonly signal?: AbortSignal;
  readonly fetch?: typeof fetch;
  readonly sleep?: (delayMs: number, signal?: AbortSignal) => Promise<void>;
  readonly now?: () => number;
}

export type ReadinessFailureReason =
  "readiness-aborted" | "readiness-timeout" | "health-error" | "expected-model-not-advertised";

export type ReadinessResult =
  | {
      readonly ok: true;
      readonly baseUrl: string;
      readonly modelId: string;
      readonly advertisedModelIds: readonly string[];
      readonly healthStatus: "ok" | "unavailable";
      readonly elapsedMs: number;
    }
  | {
      readonly ok: false;
      readonly reason: ReadinessFailureReason;
      readonly message: string;
      readonly elapsedMs: number;
      readonly cause?: string | undefined;
      /** As last listed. */
      readonly advertisedModelIds?: readonly string[] | undefined;
    };

type ModelListing =
  | { readonly ok: true; readonly modelIds: readonly string[] }
  | { readonly ok: false; readonly message: string };

type Step<Result> =
  | { readonly ok: true; readonly result: Result }
  | {
      readonly ok: false;
      readonly reason: "readiness-aborted" | "readiness-timeout";
      readonly cause?: string;
    };

const POLL_INTERVAL_MS = 250;

/** Asks a server that has just been started until it serves the model. One that never does is a result, not an error. */
export function probeManagedRuntimeReadiness(input: ReadinessInput): Promise<ReadinessResult> {
  return new ReadinessProbe(input).run();
}

class ReadinessProbe {
  readonly #input: ReadinessInput;
  readonly #now: () => number;
  readonly #startedAt: number;
  #advertisedModelIds: readonly string[] | undefined;
  #lastCause: string | undefined;

  constructor(input: ReadinessInput) {
    this.#input = input;
    this.#now = input.now ?? Date.now;
    this.#startedAt = this.#now();
  }

  async run(): Promise<ReadinessResult> {
    while (this.#elapsedMs <= this.#input.timeoutMs) {
      const health = await this.#withinTime((signal) => this.#askHealth(signal));
      if (!health.ok) return this.#giveUp(health);
      const { result } = health;
      if (result.state === "error") return this.#fail("health-error", result.message, result.cause);
      if (result.state === "loading") this.#lastCause = result.message;
      else {
        const listing = await this.#withinTime((signal) => this.#listModels(signal));
        if (!listing.ok) return this.#giveUp(listing);
        if (!listing.result.ok) this.#lastCause = listing.result.message;
        else {
          const { modelIds } = listing.result;
          this.#advertisedModelIds = modelIds;
          if (modelIds.includes(this.#input.expectedModelId)) return this.#succeed(modelIds, result.state);
        }
      }
      const pause = await this.#withinTime((signal) => this.#pause(signal));
      if (!pause.ok) return this.#giveUp(pause);
    }
    return this.#giveUp({ reason: "readiness-timeout" });
  }

  get #elapsedMs(): number {
    return this.#now() - this.#startedAt;
  }

  /** Ends the work with the time that is left, or when the caller has had enough. */
  async #withinTime<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Step<Result>> {
    const { signal: callerSignal, timeoutMs } = this.#input;
    const remainingMs = timeoutMs - this.#elapsedMs;
    if (callerSignal?.aborted) return { ok: false, reason: "readiness-aborted" };
    if (remainingMs <= 0) return { ok: false, reason: "readiness-timeout" };
    const controller = new AbortController();
    const abort = () => controller.abort();
    callerSignal?.addEventListener("abort", abort, { once: true });
    const timer = setTimeout(abort, remainingMs);
    try {
      return { ok: true, result: await rejectOnAbort(controller.signal, () => work(controller.signal)) };
    } catch (error) {
      if (!controller.signal.aborted) throw error;
      const reason = callerSignal?.aborted ? "readiness-aborted" : "readiness-timeout";
      return { ok: false, reason, cause: messageOf(error) };
    } finally {
      clearTimeout(timer);
      callerSignal?.removeEventListener("abort", abort);
    }
  }

  async #askHealth(signal: AbortSignal): Promise<ServerHealth> {
    try {
      const { status, body } = await this.#get(new URL("/health", this.#input.baseUrl).href, signal);
      return readHealth(status, body);
    } catch (error) {
      signal.throwIfAborted();
      const message = `Managed runtime health endpoint is not reachable yet: ${messageOf(error)}`;
      return { state: "loading", message };
    }
  }

  async #listModels(signal: AbortSignal): Promise<ModelListing> {
    try {
      const { status, body } = await this.#get(`${this.#input.baseUrl}/models`, signal);
      return status >= 200 && status < 300
        ? readModelIds(body)
        : { ok: false, message: `Managed runtime model endpoint returned HTTP ${status}.` };
    } catch (error) {
      signal.throwIfAborted();
      const message = `Managed runtime model endpoint is not reachable yet: ${messageOf(error)}`;
      return { ok: false, message };
    }
  }

  async #get(url: string, signal: AbortSignal): Promise<{ status: number; body: string }> {
    const { auth, fetch: send = fetch } = this.#input;
    const headers = auth.mode === "bearer-token" && { Authorization: `Bearer ${auth.apiKey}` };
    const response = await send(url, { signal, ...(headers && { headers }) });
    return { status: response.status, body: await response.text() };
  }

  #pause(signal: AbortSignal): Promise<void> {
    const { pollIntervalMs = POLL_INTERVAL_MS, sleep = wait } = this.#input;
    return sleep(pollIntervalMs, signal);
  }

  #succeed(advertisedModelIds: readonly string[], healthStatus: "ok" | "unavailable"): ReadinessResult {
    const { baseUrl, expectedModelId: modelId } = this.#input;
    return { ok: true, baseUrl, modelId, advertisedModelIds, healthStatus, elapsedMs: this.#elapsedMs };
  }

  #giveUp({ reason, cause }: { readonly reason: ReadinessFailureReason; readonly cause?: string }) {
    const { timeoutMs, expectedModelId } = this.#input;
    // What the server said last tells more than that the request was cut off.
    const lastCause = this.#lastCause ?? cause;
    if (reason === "readiness-aborted") {
      return this.#fail(reason, "Managed runtime readiness was aborted.", lastCause);
    }
    // A server that lists models was ready in time, only not with this one.
    return this.#advertisedModelIds
      ? this.#fail(
          "expected-model-not-advertised",
          `Managed runtime listed models within ${timeoutMs}ms, but not "${expectedModelId}".`,
        )
      : this.#fail(
          "readiness-timeout",
          `Managed runtime did not become ready within ${timeoutMs}ms.`,
          lastCause,
        );
  }

  #fail(reason: ReadinessFailureReason, message: string, cause?: string): ReadinessResult {
    const elapsedMs = this.#elapsedMs;
    return { ok: false, reason, message, elapsedMs, cause, advertisedModelIds: this.#advertisedModelIds };
  }
}

function readModelIds(text: string): ModelListing {
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch (error) {
    return { ok: false, message: `Managed runtime model response was not JSON: ${messageOf(error)}` };
  }
  if (!isRecord(body) || !Array.isArray(body.data)) {
    return { ok: false, message: "Managed runtime model response did not include a data array." };
  }
  const ids = body.data.map((entry: unknown) => (isRecord(entry) ? entry.id : undefined));
  return { ok: true, modelIds: ids.filter((id) => typeof id === "string") };
}
