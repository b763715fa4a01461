import { ServiceError, type ServiceErrorJson } from "./service-error.ts";

/** What the errors need of a response's headers. */
export interface HttpResponseHeaders {
  get(name: string): string | null | undefined;
  getRetryAfterMs(): number | null | undefined;
}

/** Some services say so under the status of too many requests, where no waiting helps. */
export const SAYS_TOO_LARGE = /request too large|must be reduced/i;

/** The service answered, with a status that tells of a failure. */
export class HttpError extends ServiceError {
  readonly code = "HTTP_ERROR";
  readonly status: number;
  readonly statusText: string;
  /** Parsed where it was JSON, else its text. */
  readonly body: unknown;
  readonly headers: HttpResponseHeaders | undefined;

  constructor(status: number, statusText: string, body?: unknown, headers?: HttpResponseHeaders) {
    super(`HTTP ${status}: ${statusText}`);
    this.status = status;
    this.statusText = statusText;
    this.body = body;
    this.headers = headers;
  }

  get isRetryable(): boolean {
    return this.isRateLimited || this.isServerError;
  }

  get isClientError(): boolean {
    return this.status >= 400 && this.status < 500;
  }

  get isServerError(): boolean {
    return this.status >= 500;
  }

  get isRateLimited(): boolean {
    return this.status === 429 && !this.isTooLarge;
  }

  get isTooLarge(): boolean {
    const said = this.getErrorMessage() ?? (typeof this.body === "string" ? this.body : "");
    return this.status === 413 || SAYS_TOO_LARGE.test(`${this.statusText} ${said}`);
  }

  get isAuthError(): boolean {
    return this.status === 401 || this.status === 403;
  }

  get retryAfterMs(): number | undefined {
    return this.headers?.getRetryAfterMs() ?? undefined;
  }

  /** What the service itself says about the failure, wherever its body says it. */
  getErrorMessage(): string | undefined {
    if (typeof this.body !== "object" || this.body === null) return undefined;
    const body = this.body as { message?: unknown; error?: unknown; error_description?: unknown };
    const nested = body.error as { message?: unknown } | null | undefined;
    return [body.message, body.error, body.error_description, nested?.message].find(
      (text): text is string => typeof text === "string" && text !== "",
    );
  }

  override toJSON(): ServiceErrorJson {
    return { ...super.toJSON(), status: this.status, statusText: this.statusText, body: this.body };
  }
}

export function isHttpError(error: unknown): error is HttpError {
  return error instanceof HttpError;
}
