/*
 * Hands each handler family to a register function that comes from outside, so the step knows
 * nothing of how requests reach them. It depends on the globals step, which therefore has to be
 * named in the plan under that id.
 */
import type { HandlerFamily } from "../../core/events/handler-family.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";

/** Lets the older request handlers answer the window. */
export class RegisterHandlersStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Registering handlers",
    timeoutMs: 5_000,
    severity: ErrorSeverity.FATAL,
    dependencies: ["globals"],
  };

  readonly id = "register-handlers";
  readonly #families: readonly HandlerFamily[];
  readonly #register: (family: HandlerFamily) => void;
  readonly #logger: NamedLogger;

  constructor(
    families: readonly HandlerFamily[],
    register: (family: HandlerFamily) => void,
    logger: NamedLogger,
  ) {
    this.#families = families;
    this.#register = register;
    this.#logger = logger;
  }

  async run(): Promise<void> {
    // The order is that of the list. If one registration throws, the step fails: the families
    // before it stay registered, those after it are not reached.
    for (const family of this.#families) {
      this.#register(family);
      this.#logger.info("Handler registered", { handler: family.getMetadata().domain });
    }
  }
}
