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
}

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
    const { statusCode, responseHeaders = {} } = (error ?? {}) as ClientError;
    this.status = typeof statusCode === "number" ? statusCode : undefined;
    this.#headers = responseHeaders;
  }

  toKeyCheck(): ApiKeyCheck {
    const isInconclusive = this.status === undefined || this.#isTemporary;
    return { ok: false, error: this.message, ...(isInconclusive && { isInconclusive }) };
  }

  /** Only what may pass by itself becomes an error that callers repeat the request for. */
  toError(): Error {
    if (this.#isTemporary) {
      const headers = new HttpResponseHeaders(new Headers(this.#headers));
      return new HttpError(this.status!, this.message, undefined, headers);
    }
    return this.#refusesKey ? new AuthenticationError(this.message, "invalid") : new Error(this.message);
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
