/*
 * Recognises and builds the failure of a model that stopped with neither text nor tool calls. A
 * thrown value is judged by its name, code or message, while a new error is built from a
 * FailureContext, whose given fields go into its metadata. Both directions share one code
 * constant, so an error made here is also known by its code alone.
 */
import { ErrorCategory } from "../../../../../shared/agent/error-notification.ts";
import { isRecord, textOf } from "../../../../../shared/values.ts";
import { readFailure } from "./failure.ts";

export const AI_NO_OUTPUT_GENERATED = "AI_NO_OUTPUT_GENERATED";

/** What happened around a failure of a chat. */
export interface FailureContext {
  readonly providerId?: string | undefined;
  readonly modelId?: string | undefined;
  readonly threadId?: string | undefined;
  readonly finishReason?: string | undefined;
  readonly attemptCount?: number | undefined;
  readonly retryAttempts?: number | undefined;
  readonly promptTokens?: number | undefined;
  readonly completionTokens?: number | undefined;
  readonly totalTokens?: number | undefined;
}

/**
 * An empty text counts as not given and is left out of the metadata.
 */
const TEXT_FIELDS = ["providerId", "modelId", "threadId", "finishReason"] as const;
/**
 * A count of 0 is kept, because here only undefined counts as not given.
 */
const COUNT_FIELDS = [
  "attemptCount",
  "retryAttempts",
  "promptTokens",
  "completionTokens",
  "totalTokens",
] as const;

/** How a model that stopped without an answer is presented. Another attempt would end the same way. */
export const NO_OUTPUT_PRESENTATION = {
  code: AI_NO_OUTPUT_GENERATED,
  category: ErrorCategory.PROVIDER,
  retryable: false,
  title: "Model stopped before answering",
  userMessage:
    "The model stopped without producing a final answer after Kestrune completed its tool work. Open the model selector or provider settings, then send the request again with this model or a different one.",
} as const;

/** Also recognises the failure as the model library reports it. */
export function isNoOutputGeneratedError(thrown: unknown): boolean {
  const { name, code, message } = readFailure(thrown);
  // One match is enough, so an error that lost its name and code on the way is still known by its
  // message.
  return (
    ["ai_nooutputgeneratederror", "nooutputgeneratederror"].includes(textOf(name).toLowerCase()) ||
    textOf(code).toUpperCase() === AI_NO_OUTPUT_GENERATED ||
    textOf(message).toLowerCase().includes("no output generated")
  );
}

export function createNoOutputGeneratedError(context: FailureContext): Error {
  const error = new Error("No output generated. The provider stopped without returning text or tool calls.");
  // An empty or undefined provider id spreads to nothing, so the error then has no such property
  // at all.
  return Object.assign(error, {
    name: "AI_NoOutputGeneratedError",
    ...NO_OUTPUT_PRESENTATION,
    ...(context.providerId && { providerId: context.providerId }),
    metadata: buildFailureMetadata(undefined, context),
  });
}

export function buildFailureMetadata(existing: unknown, context: FailureContext): Record<string, unknown> {
  // Later spreads win: a given field replaces its namesake in the existing metadata, and one that
  // isn't given leaves it. With { modelId: "a" } and a context whose modelId is "", "a" stays.
  return {
    ...(isRecord(existing) && existing),
    failureKind: "ai-no-output-generated",
    ...pick(context, TEXT_FIELDS, (text) => Boolean(text)),
    ...pick(context, COUNT_FIELDS, (count) => count !== undefined),
  };
}

function pick<Field extends keyof FailureContext>(
  context: FailureContext,
  fields: readonly Field[],
  isGiven: (value: FailureContext[Field]) => boolean,
): Partial<FailureContext> {
  return Object.fromEntries(
    fields.filter((field) => isGiven(context[field])).map((field) => [field, context[field]]),
  );
}
