/*
 * Routes the requests under one scheme to handlers, chosen by the first part of the address. Its
 * run method registers dispatch with the shell's scheme registry; from then on a request goes
 * through dispatch, which cuts off the scheme, looks up the handler and passes on its answer. An
 * address without a handler is logged and rejected. Nothing is kept from one request to the next.
 */
import type { SchemeAnswer, SchemeRequest, ShellSchemes } from "../../../shell/api/scheme.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";
import type { UriHandler } from "./uri-handler.ts";

/** Answers what the windows request under the application's scheme: files to show and links to follow. */
export class ProtocolBootstrapStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Setting up protocols",
    timeoutMs: 3_000,
    severity: ErrorSeverity.IGNORABLE,
    dependencies: ["register-handlers"],
  };

  readonly id = "protocol-bootstrap";
  readonly #scheme: string;
  readonly #handlers: ReadonlyMap<string, UriHandler>;
  readonly #logger: NamedLogger;
  readonly #registry: ShellSchemes;

  /**
   * Without a registry argument, the shell's is looked up here and not in run, so the shell has to
   * be provided before the step is constructed.
   */
  constructor(
    scheme: string,
    handlers: ReadonlyMap<string, UriHandler>,
    logger: NamedLogger,
    registry: ShellSchemes = getPlatformShell().schemes,
  ) {
    this.#scheme = scheme;
    this.#handlers = handlers;
    this.#logger = logger;
    this.#registry = registry;
  }

  async run(): Promise<void> {
    const scheme = this.#scheme;
    this.#registry.handle(scheme, (request) => this.dispatch(request));
    // The call above gives no result that is looked at, so the registry is asked whether it took
    // the scheme.
    if (!this.#registry.isHandled(scheme)) throw new Error(`${scheme} protocol is not handled`);
    this.#logger.info(`Protocol "${scheme}" registered`, { scheme });
  }

  async dispatch(request: SchemeRequest): Promise<SchemeAnswer> {
    const scheme = this.#scheme;
    const urlWithoutScheme = request.url.slice(`${scheme}://`.length);
    // Drops everything from the first slash, question mark or hash on: "local//home/me/a.png"
    // gives "local", and "search?q=a/b" gives "search". With the s flag the dot matches line
    // breaks too, so none of the rest can remain.
    const uriType = urlWithoutScheme.replace(/[/?#].*$/s, "");
    const handler = this.#handlers.get(uriType);
    const availableHandlers = [...this.#handlers.keys()];
    this.#logger.info("🔗 [ProtocolBootstrapStep] dispatch called", {
      fullUrl: request.url,
      uriWithoutScheme: urlWithoutScheme,
      uriType,
      hasHandler: handler !== undefined,
      availableHandlers,
    });
    if (!handler) {
      this.#logger.error("🔗 [ProtocolBootstrapStep] Unknown uriType", { uriType, availableHandlers });
      throw new Error(`Unknown uriType "${uriType}" for scheme "${scheme}"`);
    }
    this.#logger.info("🔗 [ProtocolBootstrapStep] Calling handler", { uriType });
    return handler(request, { uriType, urlWithoutScheme });
  }
}
