import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { HttpResponseHeaders } from "../../../features/import-v2/pipeline/http-response-headers.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ApiKeyCheck } from "./embedding-provider.ts";
import { sanitizeEmbeddingErrorMessage } from "./sanitize-embedding-error-message.ts";

/** The client library's error also holds the texts that were sent. Nothing of it goes on but what is named here. */
interface ClientError {
  readonly statusCode?: number;
  readonly responseHeaders?: Record<string, string>;
  readonly responseBody?: string;
}

/** Google names the time to wait in the body: "36.5s". */
const Refusal = z.object({
  error: z.object({ details: z.array(z.object({ retryDelay: z.string().optional() })) }),
});

/** How a request to an embedding service failed. */
export class EmbeddingRequestFailure {
  /** May hold secrets. */
  readonly rawMessage: string;
  readonly message: string;
  /** None when there was no answer. */
  readonly status: number | undefined;
  readonly #headers: Record<string, string>;

  constructor(error: unknown, apiKey: string) {
    this.rawMessage = messageOf(error);
    this.message = sanitizeEmbeddingErrorMessage(this.rawMessage, apiKey);
    const { statusCode, responseHeaders = {}, responseBody } = (error ?? {}) as ClientError;
    this.status = typeof statusCode === "number" ? statusCode : undefined;
    this.#headers = { ...(this.status === 429 && readRetryDelay(responseBody)), ...responseHeaders };
  }

  toKeyCheck(): ApiKeyCheck {
    const isInconclusive = this.status === undefined || this.#isTemporary;
    return {
      ok: false,
      error: this.message,
      ...(isInconclusive && { isInconclusive }),
      ...(this.status === 429 && { refusal: this.#toHttpError(this.status) }),
    };
  }

  /** Only what may pass by itself, or with fewer texts, becomes an error that callers repeat the request for. */
  toError(): Error {
    const answer = this.status === undefined ? undefined : this.#toHttpError(this.status);
    if (answer && (this.#isTemporary || answer.isTooLarge)) return answer;
    return this.#refusesKey ? new AuthenticationError(this.message, "invalid") : new Error(this.message);
  }

  #toHttpError(status: number): HttpError {
    const headers = new HttpResponseHeaders(new Headers(this.#headers));
    return new HttpError(status, this.message, undefined, headers);
  }

  get #isTemporary(): boolean {
    return this.status === 429 || (this.status !== undefined && this.status >= 500);
  }

  // Gemini calls a wrong key a bad request.
  get #refusesKey(): boolean {
    if (this.status === 400) return /\bapi[ _]key\b/i.test(this.rawMessage);
    return this.status === 401 || this.status === 403;
  }
}

function readRetryDelay(body: string | undefined): Record<string, string> {
  const { data } = Refusal.safeParse(parseRecord(body));
  const delay = data?.error.details.find(({ retryDelay }) => retryDelay)?.retryDelay;
  const seconds = Math.ceil(Number.parseFloat(delay ?? ""));
  return seconds > 0 ? { "retry-after": String(seconds) } : {};
}
