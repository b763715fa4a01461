import type { RequestEvent, RequestHandler } from "../../../shell/api/request-hub.ts";
import type { OlderResult } from "../../window/handlers/older-channels.ts";
import type { LogAttributes, NamedLogger } from "../logging/named-logger.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { getPlatformShell } from "../platform/platform-shell.ts";
import type { HandlerConfig, RequestHandlers } from "./handler-family.ts";

// biome-ignore lint/suspicious/noExplicitAny: each operation checks its own request.
export type HandlerService = Record<string, (request: any) => unknown>;

/** What every family of older request handlers stands on. */
export abstract class BaseIpcHandler implements RequestHandlers {
  readonly config: HandlerConfig;
  readonly service: HandlerService | undefined;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.handlers.base");

  constructor(config: HandlerConfig, service?: HandlerService) {
    this.config = config;
    this.service = service;
  }

  /** Registers the family's channels. */
  abstract registerHandlers(): void;

  setup(): void {
    this.#attempt("IPC Handler setup complete", "IPC Handler setup failed", {}, () =>
      this.registerHandlers(),
    );
  }

  cleanup(): void {
    this.removeAllHandlers();
  }

  registerHandler<Channel extends string>(
    channel: Channel,
    // biome-ignore lint/suspicious/noExplicitAny: each handler checks its own arguments.
    handler: (event: RequestEvent, ...args: any[]) => OlderResult<Channel>,
  ): void {
    this.#attempt("Registered handler", "Failed to register handler", { channel }, () =>
      getPlatformShell().requests.handle(channel, handler),
    );
  }

  registerListener(channel: string, listener: RequestHandler): void {
    this.#attempt("Registered listener", "Failed to register listener", { channel }, () =>
      getPlatformShell().requests.on(channel, listener),
    );
  }

  registerOneTimeListener(channel: string, listener: RequestHandler): void {
    this.#attempt("Registered one-time listener", "Failed to register one-time listener", { channel }, () =>
      getPlatformShell().requests.once(channel, listener),
    );
  }

  removeHandler(channel: string): void {
    this.#attempt("Removed handler", "Failed to remove handler", { channel }, () =>
      getPlatformShell().requests.removeHandler(channel),
    );
  }

  /** Silences the one-way listeners of every channel, whoever registered them; answering handlers stay. */
  removeAllHandlers(): void {
    this.#attempt("Removed all handlers", "Failed to remove all handlers", {}, () =>
      getPlatformShell().requests.removeAllListeners(),
    );
  }

  /** Registers a handler of the request alone, whose failures are logged before they reach the window. */
  // biome-ignore lint/suspicious/noExplicitAny: each handler checks its own request.
  registerSafeHandler(channel: string, handler: (request: any) => unknown): void {
    this.registerHandler(channel, async (_event: RequestEvent, request: unknown) => {
      try {
        return await handler(request);
      } catch (error) {
        this.#logger.error("Handler error", { channel, error });
        throw error;
      }
    });
  }

  registerServiceHandler(channel: string, methodName: string): void {
    const { service } = this;
    if (!service) {
      this.#logger.error("No service registered for handler on channel", { channel });
      throw new Error(`No service registered for handler on channel: ${channel}`);
    }
    this.registerSafeHandler(channel, (request) => service[methodName]!(request));
  }

  log(message: string, level: keyof NamedLogger, data?: LogAttributes): void {
    this.#logger[level](message, data);
  }

  // One channel that can't be bound must not keep the family's other channels from the window.
  #attempt(done: string, failed: string, attributes: LogAttributes, step: () => void): void {
    try {
      step();
      this.#logger.debug(done, attributes);
    } catch (error) {
      this.#logger.error(failed, { ...attributes, error });
    }
  }
}
