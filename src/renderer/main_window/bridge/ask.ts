import { isRecord } from "../../../../shared/values.ts";
import { bridge } from "./bridge.ts";
import { RequestError } from "./request-error.ts";

interface Failure {
  readonly message?: string;
  readonly code?: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

/**
 * Asks the main part and answers what it found: the envelope of the subsystems' channels is taken off, the
 * plain records of the older channels come as they are. Whatever the main part refuses is a `RequestError`.
 */
export async function ask<Answer>(channel: string, payload?: unknown): Promise<Answer> {
  const answer = await bridge.request(channel, payload).catch((error: unknown) => {
    throw new RequestError(channel, error instanceof Error ? error.message : String(error));
  });
  if (!isRecord(answer) || !isEnvelope(answer, channel)) return answer as Answer;
  if (answer.success === false || answer.accepted === false) throw toRequestError(channel, answer);
  return ("data" in answer ? answer.data : answer) as Answer;
}

/** For channels whose result says itself whether it worked: what didn't is a `RequestError` too. */
export async function askToDo<Answer extends { success: boolean }>(
  channel: string,
  payload?: unknown,
): Promise<Answer> {
  const outcome = await ask<Answer & { error?: unknown; errorCode?: string }>(channel, payload);
  if (outcome.success) return outcome;
  const { error, errorCode } = outcome;
  throw new RequestError(channel, typeof error === "string" ? error : "", errorCode, { ...outcome });
}

// Subsystems whose failures have codes of their own write "direct" in place of the channel.
function isEnvelope({ type, metadata }: Record<string, unknown>, channel: string): boolean {
  return (type === channel || type === "direct") && isRecord(metadata);
}

function toRequestError(channel: string, answer: Record<string, unknown>): RequestError {
  const { message, code, details } = (isRecord(answer.error) ? answer.error : {}) as Failure;
  return new RequestError(channel, message ?? String(answer.message ?? ""), code, details);
}
