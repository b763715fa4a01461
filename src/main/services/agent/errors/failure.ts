import { textOf } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** What an error may say for the user and for whoever decides about another attempt. Nothing of it is certain. */
export interface AgentFailure {
  readonly name?: unknown;
  readonly message?: unknown;
  readonly code?: unknown;
  readonly category?: unknown;
  readonly severity?: unknown;
  readonly title?: unknown;
  readonly userMessage?: unknown;
  readonly retryable?: unknown;
  readonly isRetryable?: unknown;
  readonly isFatal?: unknown;
  readonly providerId?: unknown;
  readonly metadata?: unknown;
  readonly stack?: unknown;
}

/** The fields of whatever was thrown: none, where it isn't an object. */
export function readFailure(thrown: unknown): AgentFailure {
  return typeof thrown === "object" && thrown !== null ? thrown : {};
}

export function isFatalError(thrown: unknown): boolean {
  return readFailure(thrown).isFatal === true;
}

export function isNonRetryableError(thrown: unknown): boolean {
  const { retryable, isRetryable } = readFailure(thrown);
  return retryable === false || isRetryable === false;
}

/** Attempts are counted from 1. */
export function shouldRetryJob(thrown: unknown, attempt: number, maxRetries: number): boolean {
  return !isFatalError(thrown) && !isNonRetryableError(thrown) && attempt <= maxRetries;
}

export function readUserMessage(thrown: unknown): string | undefined {
  const message = textOf(readFailure(thrown).userMessage);
  return message.trim() === "" ? undefined : message;
}

/** What a person reads of a failure. */
export function explanationOf(thrown: unknown): string {
  return readUserMessage(thrown) ?? messageOf(thrown);
}
