import type { z } from "zod";
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { CancellationError } from "../../../core/errors/cancellation-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { wait } from "../../../libs/wait.ts";
import type { HttpResponse } from "../pipeline/http-client.ts";
import type { RemotePluginContext } from "../pipeline/remote-plugin-context.ts";
import { judgeAnswer } from "./judge-answer.ts";

/** What an importer needs of its context to ask a service. */
export type ServiceTools = Pick<
  RemotePluginContext,
  "httpClient" | "rateLimiter" | "retryHandler" | "abortSignal"
>;

export interface WebService {
  /** By which its limits are known. */
  readonly id: string;
  /** Stands before the token in each request. */
  readonly tokenScheme: "Bearer" | "Token";
  /** Says what to do about a token that it doesn't accept. */
  readonly invalidToken: string;
  /** Of a page; without it, that of any request. */
  readonly pageTimeoutMs?: number;
}

type Params = Readonly<Record<string, string | number | boolean | undefined>>;

/** Such services count requests by the minute. */
const LONGEST_BLOCK_MS = 60_000;
const PRINTABLE = /^[!-~]+$/;

/** Asks a web service with the user's token, one request after the other. */
export class ServiceClient {
  readonly #service: WebService;
  readonly #tools: ServiceTools;

  constructor(service: WebService, tools: ServiceTools) {
    this.#service = service;
    this.#tools = tools;
  }

  /** Asks once. */
  async verifyToken(url: string, token: string): Promise<HttpResponse> {
    // No header could carry it, and the error would repeat it.
    if (!PRINTABLE.test(token)) throw this.#invalidTokenError();
    return this.#get(url, token);
  }

  /** Asks again after failures that may pass, and not before the service allows it. */
  async fetch(url: string, token: string, operation: string, params?: Params): Promise<unknown> {
    const { id: serviceId, pageTimeoutMs: timeout } = this.#service;
    const { retryHandler, abortSignal: signal } = this.#tools;
    const options = { ...(params && { params }), ...(timeout && { timeout }) };
    const attempt = async () => {
      await this.#waitForAdmission();
      try {
        return await this.#get(url, token, options);
      } catch (error) {
        if (error instanceof HttpError && error.isRateLimited) {
          this.#tools.rateLimiter.recordRateLimitHit(serviceId, msUntilNextRequest(error));
        }
        throw error;
      }
    };
    const { body } = await retryHandler.executeWithContext(attempt, { operation, serviceId }, { signal });
    return body;
  }

  async #waitForAdmission(): Promise<void> {
    const { rateLimiter, abortSignal } = this.#tools;
    try {
      await wait(rateLimiter.getWaitTime(this.#service.id), abortSignal);
    } catch {
      throw new CancellationError();
    }
    await rateLimiter.acquire(this.#service.id);
  }

  async #get(
    url: string,
    token: string,
    options: { readonly params?: Params; readonly timeout?: number } = {},
  ): Promise<HttpResponse> {
    const { httpClient, abortSignal: signal } = this.#tools;
    const headers = { Authorization: `${this.#service.tokenScheme} ${token}` };
    try {
      const response = await httpClient.request({ method: "GET", url, headers, signal, ...options });
      if (judgeAnswer(response) !== "refuses-token") return response;
    } catch (error) {
      throw judgeAnswer(error as Error) === "refuses-token" ? this.#invalidTokenError(error) : error;
    }
    throw this.#invalidTokenError();
  }

  #invalidTokenError(cause?: unknown): AuthenticationError {
    return new AuthenticationError(this.#service.invalidToken, "invalid", cause);
  }
}

/** The label says which of the service's answers it is. */
export function readAnswer<Schema extends z.ZodType>(
  serviceName: string,
  schema: Schema,
  body: unknown,
  label: string,
): z.infer<Schema> {
  const { data, error } = schema.safeParse(body);
  if (!error) return data;
  const { path, message } = error.issues[0]!;
  const place = path.length > 0 ? ` at ${path.join(".")}` : "";
  const what = `${label}${place}: ${message}`;
  const failure = new Error(`${serviceName} gave an answer that can’t be read (${what})`, { cause: error });
  throw Object.assign(failure, { code: "UNREADABLE_ANSWER" });
}

export async function collectItems<Item>(pages: AsyncIterable<readonly Item[]>): Promise<Item[]> {
  const items: Item[] = [];
  for await (const page of pages) for (const item of page) items.push(item);
  return items;
}

/** Some services don't say how long to wait but name the second from which they answer again. */
function msUntilNextRequest({ retryAfterMs, headers }: HttpError): number {
  if (retryAfterMs !== undefined) return retryAfterMs;
  const untilReset = Number(headers?.get("X-RateLimit-Reset") ?? Number.NaN) * 1000 - Date.now();
  return untilReset > 0 && untilReset < LONGEST_BLOCK_MS ? untilReset : LONGEST_BLOCK_MS;
}
