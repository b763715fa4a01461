/*
 * Takes text requests, lets a limited number in and runs them in order on one promise chain. A
 * request goes through inspection of the model, a compatibility verdict, generation and parsing,
 * and a step that fails throws a UtilityFailure that executeNow turns into a result. The Progress
 * object is filled along the way, so that a failed result still tells how far it got. The clock
 * and the publisher belong to one request and are handed from step to step, while the queue is
 * shared by the whole service.
 */
import { randomUUID } from "node:crypto";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { GgufMetadataInspector } from "../gguf/gguf-metadata-inspector.ts";
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import { buildUtilityPrompt } from "./build-utility-prompt.ts";
import {
  describeFullQueue,
  LocalUtilityDiagnosticsPublisher,
} from "./diagnostics/local-utility-diagnostics-publisher.ts";
import {
  describeErrors,
  evaluateUtilityCompatibility,
  type UtilityCompatibility,
} from "./evaluate-utility-compatibility.ts";
import type { LocalUtilityError, LocalUtilityErrorCode, LocalUtilityResult } from "./local-utility-result.ts";
import { parseUtilityOutput } from "./parse-utility-output.ts";
import { UtilityClock } from "./utility-clock.ts";
import type { UtilityGenerator, UtilityReply } from "./utility-generator.ts";
import type { LocalUtilityRequest, UtilityPriority } from "./utility-request.ts";

export interface LocalUtilityServiceOptions {
  /**
   * Used for requests that don't name a model file themselves.
   */
  readonly configuredModelPath?: string;
  readonly metadataInspector?: Pick<GgufMetadataInspector, "inspect">;
  /**
   * Without one, requests still pass inspection and the verdict, and then end with
   * "runtime-unavailable".
   */
  readonly generator?: UtilityGenerator;
  readonly eventBus?: Pick<CentralEventBus, "publish"> | undefined;
  /** Requests that it takes on at once, the running one included. */
  readonly maxQueueDepth?: number;
}

/** What is known of a request so far. */
interface Progress {
  model: GgufMetadata | null;
  compatibility: UtilityCompatibility | null;
  /**
   * Replaced by longer arrays and never appended to in place, since the first one belongs to the
   * metadata.
   */
  warnings: readonly string[];
  /**
   * Set before parsing, so that a reply that can't be parsed is still in the result.
   */
  rawText?: string;
}

/** A step that ends its request. */
class UtilityFailure extends Error {
  readonly code: LocalUtilityErrorCode;

  constructor(code: LocalUtilityErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}

/** Has the embedded utility model do short text tasks, one after another. */
export class LocalUtilityService {
  readonly #configuredModelPath: string | undefined;
  readonly #metadataInspector: Pick<GgufMetadataInspector, "inspect">;
  readonly #generator: UtilityGenerator | undefined;
  readonly #eventBus: Pick<CentralEventBus, "publish"> | undefined;
  readonly #maxQueueDepth: number;
  /**
   * Counts the running request and those that wait. It rises in generate and falls once per
   * admitted request in #release.
   */
  #admitted = 0;
  /**
   * The end of the chain that the next request is attached to. It must not reject, or later
   * requests would be skipped.
   */
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: LocalUtilityServiceOptions) {
    this.#configuredModelPath = options.configuredModelPath;
    this.#metadataInspector = options.metadataInspector ?? new GgufMetadataInspector();
    this.#generator = options.generator;
    this.#eventBus = options.eventBus;
    // A depth of 0 or less would refuse every request, so at least one is let in.
    this.#maxQueueDepth = Math.max(options.maxQueueDepth ?? 1, 1);
  }

  /** A failure is a result too. */
  async generate(request: LocalUtilityRequest): Promise<LocalUtilityResult> {
    // Started before the request queues, so that the waiting time can be measured.
    const clock = new UtilityClock();
    const { priority = "background", taskKind, output, trace } = request;
    const requestId = request.requestId ?? randomUUID();
    const run = { requestId, taskKind, priority, output, trace };
    const publisher = new LocalUtilityDiagnosticsPublisher({ eventBus: this.#eventBus }, run);
    const maxQueueDepth = this.#maxQueueDepth;
    // No await lies between this check and the increment below. Two calls at the same moment can't
    // both take the last place.
    if (this.#admitted >= maxQueueDepth) {
      publisher.queueRejected({ maxQueueDepth });
      const error = { code: "queue-full", message: describeFullQueue(maxQueueDepth) } as const;
      const progress = { model: null, compatibility: null, warnings: [] };
      return { ok: false, requestId, taskKind, priority, ...progress, timings: clock.read(), error };
    }
    this.#admitted += 1;
    publisher.accepted({ queueDepth: this.#admitted, maxQueueDepth });
    const result = this.#last.then(() => this.executeNow(request, requestId, priority, clock, publisher));
    // Handling both outcomes gives the place back in either case and leaves a promise that
    // fulfils. The next request hangs on this promise and not on result, so the place is free
    // before it starts. With a depth of 2, one running and one waiting, a third is refused until
    // the first has ended.
    this.#last = result.then(
      () => this.#release(),
      () => this.#release(),
    );
    return result;
  }

  /**
   * Runs a request without queueing: it neither takes a place nor waits for others, which is the
   * part of generate. It ends with one terminal event, whether the request succeeded or failed.
   */
  async executeNow(
    request: LocalUtilityRequest,
    requestId: string,
    priority: UtilityPriority,
    clock: UtilityClock,
    publisher: LocalUtilityDiagnosticsPublisher,
  ): Promise<LocalUtilityResult> {
    clock.mark("startedAt");
    const progress: Progress = { model: null, compatibility: null, warnings: [] };
    const about = { requestId, taskKind: request.taskKind, priority };
    let result: LocalUtilityResult;
    try {
      const { compatibility, model } = await this.#examine(request, progress, clock, publisher);
      const reply = await this.#ask(request, requestId, { compatibility, model }, clock, publisher);
      progress.warnings = [...progress.warnings, ...(reply.warnings ?? [])];
      progress.rawText = reply.text;
      // Has to come before the result is put together, because parsing adds its warnings to
      // progress, which is spread into the result afterwards.
      const output = parse(request, progress, compatibility, clock, publisher);
      result = { ok: true, ...about, ...progress, output, rawText: reply.text, timings: clock.read() };
    } catch (failure) {
      // Whatever was reached is kept: after a failed inspection the model is null, after a refusal
      // both the model and the verdict are there.
      result = { ok: false, ...about, ...progress, timings: clock.read(), error: describeFailure(failure) };
    }
    const error = result.ok ? undefined : result.error;
    publisher.terminal({
      ok: result.ok,
      terminalReason: error?.code ?? "success",
      errorCode: error?.code,
      message: error?.message,
      timings: result.timings,
      ...progress,
    });
    return result;
  }

  resolveModelPath({ modelSource }: LocalUtilityRequest): string | undefined {
    // A path in the request goes before the configured one. Any other kind of source, or none,
    // uses the configured path.
    return modelSource?.kind === "explicit-embedded-gguf" ? modelSource.modelPath : this.#configuredModelPath;
  }

  /** Whether the model can do it, before a thread spends time on it. */
  async #examine(
    request: LocalUtilityRequest,
    progress: Progress,
    clock: UtilityClock,
    publisher: LocalUtilityDiagnosticsPublisher,
  ): Promise<{ readonly model: GgufMetadata; readonly compatibility: UtilityCompatibility }> {
    const modelPath = this.resolveModelPath(request);
    if (!modelPath) {
      throw new UtilityFailure("model-not-configured", "No configured embedded GGUF utility model path");
    }
    const model = await this.#inspect(modelPath, clock, publisher);
    progress.model = model;
    progress.warnings = model.warnings ?? [];
    const maxQueueDepth = this.#maxQueueDepth;
    const compatibility = evaluateUtilityCompatibility(request, model, { maxQueueDepth });
    // Stored before the check below throws, since callers such as isTooLong read the diagnostics
    // of a refused request.
    progress.compatibility = compatibility;
    publisher.compatibilityClassified(compatibility);
    if (compatibility.state === "unsupported") {
      throw new UtilityFailure("unsupported-capability", describeErrors(compatibility));
    }
    return { model, compatibility };
  }

  async #inspect(
    modelPath: string,
    clock: UtilityClock,
    publisher: LocalUtilityDiagnosticsPublisher,
  ): Promise<GgufMetadata> {
    clock.mark("metadataStart");
    // Sets the end mark and reads the span in one go, for success and failure alike. The start
    // mark is set just above, so both marks exist.
    const durationMs = () => {
      clock.mark("metadataEnd");
      return clock.between("metadataStart", "metadataEnd")!;
    };
    try {
      const metadata = await this.#metadataInspector.inspect(modelPath);
      publisher.metadataInspected(metadata, durationMs());
      return metadata;
    } catch (error) {
      const message = messageOf(error);
      publisher.metadataFailed({ durationMs: durationMs(), message });
      throw new UtilityFailure("metadata-inspection-failed", message, error);
    }
  }

  async #ask(
    request: LocalUtilityRequest,
    requestId: string,
    known: { readonly model: GgufMetadata; readonly compatibility: UtilityCompatibility },
    clock: UtilityClock,
    publisher: LocalUtilityDiagnosticsPublisher,
  ): Promise<UtilityReply> {
    // Comes after the verdict, so an unsupported model is reported as such even where no generator
    // is registered.
    if (!this.#generator) {
      throw new UtilityFailure("runtime-unavailable", "No embedded GGUF utility generator is registered");
    }
    const { resourcePolicy } = known.compatibility;
    const callerSignal = request.resourceLimits?.abortSignal;
    const timeLimit = new AbortController();
    const expiry = new Error("Embedded GGUF utility generation timed out");
    // The time starts here. Waiting in the queue and inspecting the model don't use it up.
    const timer = setTimeout(() => timeLimit.abort(expiry), resourcePolicy.timeoutMs);
    // Fires on whichever comes first, the time limit or the caller. If the caller has already
    // given up, it is aborted from the start.
    const abortSignal = AbortSignal.any([timeLimit.signal, ...(callerSignal ? [callerSignal] : [])]);
    clock.mark("generationStart");
    publisher.generationStarted(known.compatibility);
    try {
      // Inside the try, so that a prompt that can't be built also clears the timer and ends as
      // "generation-failed".
      const prompt = buildUtilityPrompt(request);
      const generation = { request, requestId, prompt, ...known, resourcePolicy, abortSignal };
      const reply = await this.#generator.generate(generation);
      clock.mark("generationEnd");
      publisher.generationResult(reply, known.compatibility);
      return reply;
    } catch (error) {
      clock.mark("generationEnd");
      // When both signals have fired, the caller's counts. An error that arrives after an abort is
      // taken for the stop, whatever it says, and only without an abort is it a failure of the
      // generation.
      const stopped = callerSignal?.aborted ? "generation-cancelled" : "generation-timeout";
      throw new UtilityFailure(abortSignal.aborted ? stopped : "generation-failed", messageOf(error), error);
    } finally {
      // Otherwise the timer would stay pending after a quick reply, up to the full time limit.
      clearTimeout(timer);
    }
  }

  #release(): void {
    this.#admitted -= 1;
  }
}

function parse(
  { output }: LocalUtilityRequest,
  progress: Progress,
  compatibility: UtilityCompatibility,
  clock: UtilityClock,
  publisher: LocalUtilityDiagnosticsPublisher,
): unknown {
  clock.mark("parsingStart");
  // The raw text is set by executeNow just before this is called.
  const parsed = parseUtilityOutput(output, progress.rawText!);
  clock.mark("parsingEnd");
  const durationMs = clock.between("parsingStart", "parsingEnd")!;
  if (!parsed.ok) {
    const { error } = parsed;
    publisher.parsingResult({ ok: false, durationMs, warningCount: 0, error }, compatibility);
    throw new UtilityFailure("output-parser-failed", error);
  }
  // Puts the parser's warnings behind those of the metadata and of the reply.
  progress.warnings = [...progress.warnings, ...parsed.warnings];
  const warningCount = parsed.warnings.length;
  publisher.parsingResult({ ok: true, durationMs, warningCount }, compatibility);
  return parsed.output;
}

function describeFailure(failure: unknown): LocalUtilityError {
  // Errors that no step has wrapped get the general code, whichever step they came from.
  if (!(failure instanceof UtilityFailure)) {
    return { code: "generation-failed", message: messageOf(failure), cause: failure };
  }
  const { code, message, cause } = failure;
  // The key is left out when nothing lies underneath, as with a missing model path.
  return { code, message, ...(cause !== undefined && { cause }) };
}
