/*
 * Summarizes and translates block text with the utility model whose file the user's settings name.
 * A request is trimmed, matched with a service kept per model path, and sent through a shared
 * turn-taking helper; the raw result is then turned into a text or a refusal. Translations are
 * asked for once and whole, whereas summaries are tried again with a shorter beginning while the
 * model finds them too long. Failures in generation come back as refusals rather than exceptions,
 * with cancellation told apart from the rest.
 */
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { WorkerPoolSubsystem } from "../../../../core/workers/worker-pool-subsystem.ts";
import { estimateTokens, takeWithin } from "../../../../libs/estimate-tokens.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { traceModelPath } from "../../../local-models/utility/diagnostics/trace-model-path.ts";
import { generateInTurn } from "../../../local-models/utility/generate-in-turn.ts";
import { isTooLong } from "../../../local-models/utility/is-too-long.ts";
import type { LocalUtilityResult } from "../../../local-models/utility/local-utility-result.ts";
import { LocalUtilityService } from "../../../local-models/utility/local-utility-service.ts";
import {
  type LocalUtilitySettingsAccess,
  resolveLocalUtilitySettings,
} from "../../../local-models/utility/resolve-local-utility-settings.ts";
import type { LocalUtilityRequest, UtilityTrace } from "../../../local-models/utility/utility-request.ts";
import { UTILITY_TASKS } from "../../../local-models/utility/utility-tasks.ts";
import {
  OUTPUT_TRUNCATED_WARNING,
  WorkerPoolUtilityGenerator,
} from "../../../local-models/utility/worker-pool-utility-generator.ts";
import {
  CANCELLED,
  EMPTY_INPUT,
  refuse,
  type TextEngine,
  type TextOutcome,
  type TextRequest,
  type TextTask,
} from "./text-engine.ts";

type UtilityService = Pick<LocalUtilityService, "generate">;

export interface LocalTextEngineParts extends LocalUtilitySettingsAccess {
  readonly getWorkerPool: () => Pick<WorkerPoolSubsystem, "runTask"> | undefined;
  readonly eventBus: Pick<CentralEventBus, "publish">;
  /**
   * Where this is given, it takes the place of the worker pool, which is then never asked for.
   */
  readonly createUtilityService?: (modelPath: string) => UtilityService;
}

/**
 * The second text is the refusal for an answer that is no string or is blank.
 */
const TASKS: Readonly<
  Record<TextTask, { readonly instructions: string; readonly unsupportedShape: string }>
> = {
  summarize: {
    instructions: [
      "Summarize the provided block content for a local-first personal archive.",
      "Return only the concise summary text.",
      "Do not include markdown headings, code fences, provenance notes, or explanations.",
      "Prefer one or two short sentences unless the source requires slightly more detail.",
    ].join(" "),
    unsupportedShape: "Local utility model returned summary text in an unsupported shape",
  },
  translate: {
    instructions: [
      "Translate the provided block content into English for a local-first personal archive.",
      "Return only the translated text, with no preamble, notes, or explanations.",
      "Preserve the original meaning, tone, and paragraph structure.",
      "If the text is already in English, return it unchanged.",
    ].join(" "),
    unsupportedShape: "Local utility model returned translated text in an unsupported shape",
  },
};

/** How often as long as its text a translation is at most. A longer one repeats itself, as small models sometimes do. */
const LONGEST_TRANSLATION = 4;
/**
 * Given for every translation cut off at the output limit, whether or not the text itself was to
 * blame; isTooLong on the outcome tells these cases apart.
 */
const TRANSLATION_CUT_OFF =
  "This block is too long to translate inline (the translation exceeded the local model output budget); reduce the block size";

/** As many as its context has room for beside a summary. */
export const LONGEST_SUMMARIZED_TOKENS = 3300;
/** What is left of a text for the next attempt, where the model takes less. */
const SHORTER = 3 / 4;
/**
 * Ends the retries. Starting from 3300, the limits are at most 2475, 1856, 1392, 1044, 783 and
 * 587; the next would be 440, so there are no more than seven attempts.
 */
const FEWEST_SUMMARIZED_TOKENS = 500;

/** Has the utility model of this computer write. Nothing leaves the machine. */
export class LocalTextEngine {
  readonly #parts: LocalTextEngineParts;
  /** By the path of their model. */
  readonly #services = new Map<string, UtilityService>();

  constructor(parts: LocalTextEngineParts) {
    this.#parts = parts;
  }

  /** With the model that this user has chosen. */
  forUser(userId: string, trace: UtilityTrace): TextEngine {
    return { write: (request) => this.#write(request, userId, trace) };
  }

  /**
   * Checks run from cheap to costly: a blank text is refused before the settings are read, and
   * missing settings before a service is created.
   */
  async #write(request: TextRequest, userId: string, trace: UtilityTrace): Promise<TextOutcome> {
    const { task, signal } = request;
    const text = request.text.trim();
    if (!text) return refuse(EMPTY_INPUT[task]);
    // Read for each text, so a newly chosen model is used from the next request on.
    const settings = await resolveLocalUtilitySettings(this.#parts, userId);
    if (!settings.ok) return refuse(settings.error.message);
    const service = this.#getService(settings.modelPath);
    if (!service) return refuse("Embedded GGUF utility worker pool is not available");
    // Everything but the text is fixed here, which lets summarizeBeginning ask again with a
    // shorter one.
    const ask = (read: string) =>
      generateInTurn(settings.modelPath, service, describeTask({ ...request, text: read }, trace));
    try {
      // The awaits belong inside the try: a promise returned without them would reject past the
      // catch, and the caller would get an exception instead of a refusal.
      return task === "summarize"
        ? await summarizeBeginning(text, ask)
        : toOutcome(task, text, await ask(text));
    } catch (error) {
      // An abort may surface as any error, so the signal is asked before the error's own message
      // is used.
      if (signal.aborted) return refuse(CANCELLED);
      return refuse(messageOf(error) || "Local utility generation failed");
    }
  }

  #getService(modelPath: string): UtilityService | undefined {
    const service = this.#services.get(modelPath) ?? this.#createService(modelPath);
    // Only a service that could be created is kept. After a failure the next request tries again,
    // so a worker pool that turns up later is still found.
    if (service) this.#services.set(modelPath, service);
    return service;
  }

  /**
   * Undefined stands both for a pool that isn't there and for one that failed to be resolved;
   * #write turns either into the same refusal.
   */
  #createService(modelPath: string): UtilityService | undefined {
    const { createUtilityService, getWorkerPool, eventBus, logger } = this.#parts;
    if (createUtilityService) return createUtilityService(modelPath);
    try {
      const workerPool = getWorkerPool();
      if (!workerPool) return undefined;
      const generator = new WorkerPoolUtilityGenerator({ workerPool });
      return new LocalUtilityService({
        configuredModelPath: modelPath,
        generator,
        eventBus,
        maxQueueDepth: 1,
      });
    } catch (error) {
      logger?.warn("Failed to resolve local utility worker pool", { error: messageOf(error) });
      return undefined;
    }
  }
}

async function summarizeBeginning(
  text: string,
  ask: (read: string) => Promise<LocalUtilityResult>,
): Promise<TextOutcome> {
  const { maxInputChars: chars } = UTILITY_TASKS.summarize;
  let tokens = LONGEST_SUMMARIZED_TOKENS;
  // Each round offers a beginning of the text, never a later part, and ends with a summary or with
  // the last refusal.
  for (;;) {
    const read = takeWithin(text, { chars, tokens });
    const outcome = toOutcome("summarize", read, await ask(read));
    // The mark tells the caller that the summary leaves out the rest of the text.
    if (outcome.ok) return read.length < text.length ? { ...outcome, coversBeginning: true } : outcome;
    // Starts from what was really read, as the limit in characters may have cut first. If 1000
    // tokens were read under a limit of 3300, the next limit is 750; three quarters of 3300 would
    // offer the same text again.
    tokens = Math.floor(Math.min(tokens, estimateTokens(read)) * SHORTER);
    // Only a text that is too long is worth another attempt; any other failure would not be cured
    // by shortening, so it is returned at once.
    if (!outcome.isTooLong || tokens < FEWEST_SUMMARIZED_TOKENS) return outcome;
  }
}

function describeTask({ task, text, signal }: TextRequest, trace: UtilityTrace): LocalUtilityRequest {
  // The same limits bound the input and the run, and the request's signal travels with them so
  // that an abort reaches the generation.
  const { maxInputChars, maxOutputTokens, timeoutMs } = UTILITY_TASKS[task];
  return {
    taskKind: task,
    priority: "foreground",
    input: {
      text,
      contentType: "plain_text",
      maxChars: maxInputChars,
      estimatedTokens: estimateTokens(text),
    },
    output: { kind: "text" },
    instructions: TASKS[task].instructions,
    resourceLimits: { maxInputChars, maxOutputTokens, timeoutMs, abortSignal: signal },
    modelSource: { kind: "configured-embedded-gguf" },
    trace,
    metadata: { surface: "augmentation", action: task },
  };
}

/**
 * Judges one answer. The text it takes is the part that the model was given, which for a summary
 * may be shorter than the block.
 */
function toOutcome(task: TextTask, read: string, result: LocalUtilityResult): TextOutcome {
  if (!result.ok) {
    const { code, message } = result.error;
    const refusal = refuse(message || `Local utility generation failed (${code})`);
    // summarizeBeginning relies on this mark to decide whether a shorter beginning is worth
    // trying.
    return isTooLong(result) ? { ...refusal, isTooLong: true } : refusal;
  }
  const { output, warnings } = result;
  // A translation that breaks off is refused, since it would lack the end of its text. A summary
  // that was cut off is kept, and its warning goes into the metadata.
  if (task === "translate" && warnings.includes(OUTPUT_TRUNCATED_WARNING)) {
    // Tells a text that is too long from a model that repeats itself. A text of 100 tokens should
    // need 400 at most: if the output limit is 400 or more and was still reached, the length of
    // the text isn't the cause.
    const mostTokens = estimateTokens(read) * LONGEST_TRANSLATION;
    return {
      ...refuse(TRANSLATION_CUT_OFF),
      isTooLong: mostTokens > UTILITY_TASKS.translate.maxOutputTokens,
    };
  }
  const text = typeof output === "string" ? output.trim() : "";
  return text
    ? { ok: true, text, serviceMetadata: describeService(result) }
    : refuse(TASKS[task].unsupportedShape);
}

/**
 * Takes three named fields from the rest of the result instead of spreading it, because the rest
 * also holds the written text, which has no place in the metadata. Parts that are absent or empty
 * are left out.
 */
function describeService({ model, compatibility, timings, warnings, ...run }: LocalUtilityResult) {
  const { requestId, taskKind, priority } = run;
  return {
    provider: "local-gguf-utility",
    taskKind,
    priority,
    requestId,
    ...(model && {
      serviceModel: {
        // Where the file is on this computer concerns nobody who gets the text.
        ...traceModelPath(model.modelPath),
        architecture: model.architecture,
        modelName: model.modelName,
        quantization: model.quantization,
      },
    }),
    ...(compatibility && { serviceCompatibility: compatibility }),
    serviceTimings: timings,
    ...(warnings.length > 0 && { serviceWarnings: warnings }),
  };
}
