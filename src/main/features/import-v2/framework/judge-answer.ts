import { recordOf } from "../../../../../shared/values.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import type { HttpResponse } from "../pipeline/http-client.ts";

/** "passes": the same request will be answered in a while, without anybody's doing. */
export type AnswerVerdict = "good" | "refuses-token" | "passes" | "out-of-order" | "unexpected";

/** Of a service that has too much to do or is being restarted. */
const PASSING_STATUSES: readonly number[] = [429, 502, 503, 504];

/** What a web service's answer to a request with a token means, or the failure to get one. */
export function judgeAnswer(outcome: Pick<HttpResponse, "status" | "body"> | Error): AnswerVerdict {
  // Over a connection that is gone, some requests fail and others get no answer.
  if (outcome instanceof NetworkError || outcome instanceof TimeoutError) return "passes";
  if (outcome instanceof Error && !(outcome instanceof HttpError)) return "unexpected";
  const { status, body } = outcome;
  if (status === 401 || status === 403) return "refuses-token";
  if (PASSING_STATUSES.includes(status)) return "passes";
  if (status >= 500) return "out-of-order";
  if (status < 200 || status >= 300) return "unexpected";
  // Raindrop may say so in an answer that is well otherwise.
  return recordOf(body).result === false ? "refuses-token" : "good";
}
