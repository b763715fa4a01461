/*
 * Sends a single HTTP request with `fetch` and turns its outcome into either a response with a
 * read body or one of four kinds of error. `request` builds address and headers, puts a time limit
 * on the whole exchange and reads the body according to the wanted type. Its error handling tells
 * apart an answer with a failure status, a cancellation by the caller, a timeout and a broken
 * connection. Two further methods hide secrets in headers and addresses before they are logged.
 */
import { CancellationError } from "../../../core/errors/cancellation-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import { HttpResponseHeaders } from "./http-response-headers.ts";

export interface HttpClientConfig {
  /** Precedes relative addresses. */
  readonly baseUrl?: string;
  /** Milliseconds for a whole exchange, its body included. */
  readonly timeout?: number;
  /**
   * Sent with every request, unless the request has a header of the same name.
   */
  readonly headers?: Readonly<Record<string, string>>;
}

export interface HttpRequestOptions {
  readonly method: string;
  readonly url: string;
  /**
   * Null and undefined are left out, while 0, false and an empty text are sent.
   */
  readonly params?: Readonly<Record<string, string | number | boolean | null | undefined>>;
  readonly headers?: Readonly<Record<string, string>>;
  /** Text, forms and bytes go as they are, everything else as JSON. */
  readonly body?: unknown;
  readonly timeout?: number;
  readonly signal?: AbortSignal;
  /** JSON when absent. */
  readonly responseType?: "json" | "text" | "blob" | "arrayBuffer";
}

export interface HttpResponse<Body = unknown> {
  readonly status: number;
  readonly statusText: string;
  readonly headers: HttpResponseHeaders;
  /** The text itself where it should be JSON and isn't. */
  readonly body: Body;
  /**
   * The final address, after any redirects.
   */
  readonly url: string;
  /** Until the headers arrived. */
  readonly durationMs: number;
}

const DEFAULT_TIMEOUT_MS = 30_000;
const REDACTED = "[REDACTED]";

/**
 * The names must be in lower case here, because they are looked up that way.
 */
const SECRET_HEADERS: ReadonlySet<string> = new Set([
  "authorization",
  "x-api-key",
  "api-key",
  "cookie",
  "set-cookie",
  "x-auth-token",
  "x-access-token",
  "x-refresh-token",
  "proxy-authorization",
]);

const SECRET_PARAMS = ["access_token", "api_key", "apikey", "token", "key", "secret", "password", "auth"];

/** What importers reach web services with. Repeating and pacing requests is up to them. */
export class HttpClient {
  readonly #baseUrl: string | undefined;
  readonly #timeoutMs: number;
  readonly #headers: Readonly<Record<string, string>>;

  constructor({ baseUrl, timeout = DEFAULT_TIMEOUT_MS, headers = {} }: HttpClientConfig = {}) {
    this.#baseUrl = baseUrl;
    this.#timeoutMs = timeout;
    this.#headers = headers;
  }

  async request<Body = unknown>(options: HttpRequestOptions): Promise<HttpResponse<Body>> {
    const { method, body, signal, responseType, timeout: timeoutMs = this.#timeoutMs } = options;
    if (signal?.aborted) throw new CancellationError();
    // A controller of its own, so that the error handling can tell a timeout from a cancellation
    // by the caller.
    const timeout = new AbortController();
    const timer = setTimeout(() => timeout.abort(), timeoutMs);
    try {
      const start = performance.now();
      const response = await fetch(this.#buildUrl(options), {
        method,
        headers: this.#buildHeaders(options),
        signal: signal ? AbortSignal.any([signal, timeout.signal]) : timeout.signal,
        ...(body !== undefined && { body: isSentAsItIs(body) ? body : JSON.stringify(body) }),
      });
      const durationMs = Math.round(performance.now() - start);
      const { status, statusText, url } = response;
      const headers = new HttpResponseHeaders(response.headers);
      // The body is read before throwing, as it often explains the failure. Thrown inside the
      // `try`, the error passes through the `catch` below, which hands it on unchanged.
      if (!response.ok) throw new HttpError(status, statusText, await readErrorBody(response), headers);
      const answer = (await readBody(response, responseType)) as Body;
      return { status, statusText, headers, body: answer, url, durationMs };
    } catch (error) {
      // The order of these checks decides what is reported. An answer from the server comes first,
      // even if a signal was aborted meanwhile, and a cancellation goes before a timeout when both
      // happened.
      if (error instanceof HttpError) throw error;
      if (signal?.aborted) throw new CancellationError();
      if (timeout.signal.aborted) throw new TimeoutError(timeoutMs);
      // Other errors, such as a body that can't be written as JSON, are thrown as they are and not
      // disguised as a network problem.
      const transportError = findTransportError(error);
      throw transportError ? NetworkError.fromFetchError(transportError) : error;
    } finally {
      // Runs only after the body was read, so the limit covers it. A timer left behind would keep
      // the process waiting.
      clearTimeout(timer);
    }
  }

  /** For the log. */
  sanitizeHeaders(headers: Readonly<Record<string, string>>): Record<string, string> {
    return Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [
        name,
        SECRET_HEADERS.has(name.toLowerCase()) ? REDACTED : value,
      ]),
    );
  }

  /** For the log. */
  sanitizeUrl(url: string): string {
    const parsed = URL.parse(url);
    if (!parsed) return url;
    for (const name of SECRET_PARAMS) {
      // `set` also removes further values of the same name, so a repeated parameter leaves no
      // second value behind.
      if (parsed.searchParams.has(name)) parsed.searchParams.set(name, REDACTED);
    }
    return parsed.href;
  }

  #buildUrl({ url, params = {} }: HttpRequestOptions): string {
    // One slash is taken from each side of the joint: a base ending in "/v1/" and the path
    // "/books" give "/v1/books". An address that starts with "http" doesn't get the base.
    const base = this.#baseUrl;
    const address =
      base === undefined || url.startsWith("http")
        ? url
        : `${base.replace(/\/$/, "")}/${url.replace(/^\//, "")}`;
    const query = new URLSearchParams();
    for (const [name, value] of Object.entries(params)) {
      if (value !== undefined && value !== null) query.append(name, String(value));
    }
    // A query that is already in the address is continued with "&", so "/books?page=1" and a
    // parameter q don't produce a second "?".
    return query.size === 0 ? address : `${address}${address.includes("?") ? "&" : "?"}${query}`;
  }

  #buildHeaders({ headers, body }: HttpRequestOptions): Record<string, string> {
    const merged = { ...this.#headers, ...headers };
    // For a form `fetch` has to set the type itself, since the type names the boundary between the
    // parts. A type that was given under this name is kept.
    if (body === undefined || isSentAsItIs(body) || "Content-Type" in merged) return merged;
    return { ...merged, "Content-Type": "application/json" };
  }
}

/**
 * Everything else is written as JSON, including null, which is sent as the text "null"; only
 * undefined means no body.
 */
function isSentAsItIs(body: unknown): body is string | FormData | Blob | Uint8Array<ArrayBuffer> {
  if (typeof body === "string") return true;
  return body instanceof FormData || body instanceof Blob || body instanceof Uint8Array;
}

async function readBody(response: Response, type: HttpRequestOptions["responseType"]): Promise<unknown> {
  if (type === "text") return response.text();
  if (type === "blob") return response.blob();
  if (type === "arrayBuffer") return response.arrayBuffer();
  const text = await response.text();
  // Empty text isn't valid JSON and would otherwise come back as an empty string.
  return text === "" ? undefined : parseJsonOr(text);
}

/**
 * A body that breaks off must not hide the status, which is known by then.
 */
async function readErrorBody(response: Response): Promise<unknown> {
  try {
    return parseJsonOr(await response.text());
  } catch {
    return undefined;
  }
}

function parseJsonOr(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** The transport's own error, when a connection could not be made or broke. */
function findTransportError(error: unknown): Error | undefined {
  // Node's `fetch` reports a failed connection as "fetch failed" and a body that broke off as
  // "terminated". Any other `TypeError` points to a wrong call, for example an invalid address,
  // and isn't the transport's.
  if (!(error instanceof TypeError) || !["fetch failed", "terminated"].includes(error.message))
    return undefined;
  // The useful details are in the cause. If a service has two addresses and both refuse, the cause
  // holds two errors and the first is taken; without a usable cause the `TypeError` itself is
  // returned.
  const { cause } = error;
  // One failure for each address of the service.
  const first = cause instanceof AggregateError ? cause.errors[0] : cause;
  return first instanceof Error ? first : error;
}
