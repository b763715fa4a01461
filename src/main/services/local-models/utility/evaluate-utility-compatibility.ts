/*
 * Judges whether a request and a model's metadata go together, without loading the model. The
 * evaluation looks up the task, detects the families, draws up the resource policy, and then
 * collects faults from four generators. One fault is enough to make the verdict "unsupported". The
 * policy has to be resolved before the size check, which measures the input against the tightened
 * bounds and not against the defaults. The same policy goes out with the verdict, so that whoever
 * runs the request can keep to it.
 */
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import {
  detectUtilityModelFamily,
  detectUtilityPromptFamily,
  isUtilityCapable,
  type UtilityModelFamily,
  type UtilityPromptFamily,
} from "./detect-utility-model-family.ts";
import { findOutputParserId } from "./parse-utility-output.ts";
import type { LocalUtilityRequest, UtilityOutputKind } from "./utility-request.ts";
import {
  DEFAULT_UTILITY_LIMITS,
  UTILITY_TASK_KINDS,
  UTILITY_TASKS,
  type UtilityTaskKind,
  type UtilityTaskProfile,
} from "./utility-tasks.ts";

/**
 * Errors block a request, while a warning leaves it usable. The code is for programs to compare
 * and the message for people to read.
 */
export interface UtilityDiagnostic {
  readonly code: string;
  readonly severity: "error" | "warning";
  readonly message: string;
}

/** What one request may take. */
export interface UtilityResourcePolicy {
  readonly maxInputChars: number;
  readonly maxContextTokens: number;
  readonly maxOutputTokens: number;
  readonly timeoutMs: number;
  readonly allowParallel: false;
  /**
   * Comes from the options or the default, as a request has no say in it.
   */
  readonly maxQueueDepth: number;
}

/** Whether the embedded runtime can answer a request with a model file, and how. */
export interface UtilityCompatibility {
  readonly state: "supported" | "experimental" | "unsupported";
  readonly modelFamily: UtilityModelFamily;
  readonly runtimeBackend: string;
  /**
   * Left out when no known prompt format was found, which is a fault only for a utility-capable
   * family.
   */
  readonly promptFamily?: UtilityPromptFamily;
  readonly outputParser?: string;
  /**
   * Depends on the family alone, not on the state or on the other faults.
   */
  readonly serverRuntimeRecommended: boolean;
  readonly diagnostics: readonly UtilityDiagnostic[];
  readonly supportedTaskKinds: readonly UtilityTaskKind[];
  readonly supportedOutputShapes: readonly UtilityOutputKind[];
  readonly resourcePolicy: UtilityResourcePolicy;
}

interface CompatibilityOptions {
  readonly maxQueueDepth?: number;
}

const RUNTIME_BACKEND = "embedded-llama-cpp";
/**
 * Stands in for a task kind that the table lacks. With no output kind allowed, such a request
 * always gets the fault "unsupported-task-output", and its zero bounds also make any text that
 * isn't empty too large.
 */
const UNKNOWN_TASK: UtilityTaskProfile = {
  allowedOutputKinds: [],
  maxInputChars: 0,
  maxOutputTokens: 0,
  timeoutMs: 0,
};

/**
 * A family listed here is refused whatever the request asks. A family without an entry goes on to
 * the checks of its context length and, if it is utility-capable, of its template.
 */
const FAMILY_FAULTS: Partial<Record<UtilityModelFamily, readonly [code: string, message: string]>> = {
  unknown: ["unknown-architecture", "Unknown GGUF architecture"],
  gemma4: [
    "server-runtime-required",
    "Gemma 4 GGUFs are not supported by the embedded utility runtime; route heavyweight local work to the managed llama-server runtime",
  ],
  gemma: [
    "unsupported-model-family",
    "Gemma-family GGUFs are not enabled for the embedded utility runtime yet",
  ],
  llama: [
    "server-runtime-required",
    "Llama chat-family GGUFs are not enabled for embedded utility inference yet",
  ],
};

const EXPERIMENTAL: UtilityDiagnostic = {
  code: "experimental-model-family",
  severity: "warning",
  message: "This model family is utility-capable only after bounded local validation",
};

/** Lists everything that stands in the way, so that a caller can tell all of it at once. */
export function evaluateUtilityCompatibility(
  request: LocalUtilityRequest,
  metadata: GgufMetadata,
  options: CompatibilityOptions = {},
): UtilityCompatibility {
  const profile = profileOf(request.taskKind);
  const modelFamily = detectUtilityModelFamily(metadata);
  const promptFamily = detectUtilityPromptFamily(modelFamily, metadata);
  const outputParser = findOutputParserId(request.output.kind);
  const resourcePolicy = resolveUtilityResourcePolicy(request, metadata, options);
  // The order is kept in the diagnostics and in the joined error text, with the fault of the
  // family first.
  const faults = [
    ...findModelFaults(metadata, modelFamily, promptFamily),
    ...findOutputFaults(request, profile, outputParser),
    ...findSizeFaults(request, resourcePolicy),
    ...findLabelFaults(request),
  ].map(([code, message]): UtilityDiagnostic => ({ code, severity: "error", message }));
  // The warning about the family is given only when there are no faults, so a list of diagnostics
  // never mixes errors with it.
  const isExperimental = faults.length === 0 && isUtilityCapable(modelFamily);
  return {
    state: faults.length > 0 ? "unsupported" : isExperimental ? "experimental" : "supported",
    modelFamily,
    runtimeBackend: RUNTIME_BACKEND,
    ...(promptFamily && { promptFamily }),
    ...(outputParser && { outputParser }),
    serverRuntimeRecommended: modelFamily === "gemma4" || modelFamily === "llama",
    diagnostics: isExperimental ? [EXPERIMENTAL] : faults,
    supportedTaskKinds: UTILITY_TASK_KINDS,
    supportedOutputShapes: profile.allowedOutputKinds,
    resourcePolicy,
  };
}

/** What speaks against a model file, in one text. */
export function describeErrors({ diagnostics }: UtilityCompatibility): string {
  // For a usable model this gives an empty text, because its only diagnostic is a warning.
  return diagnostics
    .filter(({ severity }) => severity === "error")
    .map(({ message }) => message)
    .join("; ");
}

/** A request can tighten the bounds of its task and of the model, but never widen them. */
export function resolveUtilityResourcePolicy(
  { taskKind, input, resourceLimits = {} }: LocalUtilityRequest,
  { contextLength = 0 }: GgufMetadata,
  { maxQueueDepth = DEFAULT_UTILITY_LIMITS.maxQueueDepth }: CompatibilityOptions = {},
): UtilityResourcePolicy {
  const profile = profileOf(taskKind);
  const { maxContextTokens } = DEFAULT_UTILITY_LIMITS;
  // A missing or zero context length falls back to the default bound, which keeps the arithmetic
  // of the size check meaningful. The missing length is still reported as a fault of the model.
  const modelTokens = contextLength > 0 ? Math.min(contextLength, maxContextTokens) : maxContextTokens;
  // An absent wish takes the bound itself as its default: tighten(512) gives 512, tighten(512,
  // 1e9) also 512, and tighten(512, 100) gives 100.
  const tighten = (bound: number, wanted = bound) => Math.min(wanted, bound);
  // For the characters, the limit in resourceLimits goes before the one on the input. A limit of 0
  // there counts as given, since only null and undefined fall through.
  return {
    maxInputChars: tighten(profile.maxInputChars, resourceLimits.maxInputChars ?? input.maxChars),
    maxContextTokens: tighten(modelTokens, resourceLimits.maxContextTokens),
    maxOutputTokens: tighten(profile.maxOutputTokens, resourceLimits.maxOutputTokens),
    timeoutMs: tighten(profile.timeoutMs, resourceLimits.timeoutMs),
    allowParallel: false,
    maxQueueDepth,
  };
}

function profileOf(taskKind: string): UtilityTaskProfile {
  // The type of the table promises known kinds only, but a request can hold another string at run
  // time. The cast allows the lookup to miss.
  return (UTILITY_TASKS as Readonly<Record<string, UtilityTaskProfile>>)[taskKind] ?? UNKNOWN_TASK;
}

type Fault = readonly [code: string, message: string];

function* findModelFaults(
  { contextLength = 0, chatTemplate }: GgufMetadata,
  family: UtilityModelFamily,
  promptFamily: UtilityPromptFamily | undefined,
): Generator<Fault> {
  const familyFault = FAMILY_FAULTS[family];
  if (familyFault) yield familyFault;
  // Written as a negation so that NaN is caught along with zero and negative lengths.
  if (!(contextLength > 0)) yield ["missing-context-length", "GGUF metadata lacks a context length"];
  // Other families aren't asked for a template, so that a Gemma 4 file is refused for its family
  // and not for its template as well. An empty template counts as missing.
  if (isUtilityCapable(family) && !promptFamily) {
    yield [
      chatTemplate ? "unsupported-template" : "missing-chat-template",
      "No supported bounded utility prompt template was found in GGUF metadata",
    ];
  }
}

function* findOutputFaults(
  { taskKind, output: { kind } }: LocalUtilityRequest,
  { allowedOutputKinds }: UtilityTaskProfile,
  outputParser: string | undefined,
): Generator<Fault> {
  if (!allowedOutputKinds.includes(kind)) {
    yield ["unsupported-task-output", `${taskKind} does not support ${kind} output`];
  }
  // Independent of the check above: one output kind can be both forbidden for the task and without
  // a parser.
  if (!outputParser) yield ["missing-output-parser", `No parser is registered for ${kind}`];
}

function* findSizeFaults(
  { input: { text, estimatedTokens = estimateTokens(text) } }: LocalUtilityRequest,
  { maxInputChars, maxOutputTokens, maxContextTokens }: UtilityResourcePolicy,
): Generator<Fault> {
  // Counts UTF-16 units, as length does. A text of exactly the limit passes.
  if (text.length > maxInputChars) {
    yield ["input-too-large", `Input has ${text.length} characters; limit is ${maxInputChars}`];
  }
  // Reserves the whole output bound, however short the answer turns out. With 2048 context tokens
  // and 512 for output, an estimate of 1536 just fits and 1537 does not.
  if (estimatedTokens + maxOutputTokens > maxContextTokens) {
    yield [
      "context-too-large",
      `Estimated ${estimatedTokens} input tokens plus ${maxOutputTokens} output tokens exceeds ${maxContextTokens} token context bound`,
    ];
  }
}

function* findLabelFaults({ output }: LocalUtilityRequest): Generator<Fault> {
  // Without labels there is no answer that the model could choose.
  if (output.kind === "enum" && output.labels.length === 0) {
    yield ["empty-enum-labels", "Enum output requires at least one label"];
  }
}
