/*
 * Starts the services once a health check has passed, and marks them ready once they have started.
 * Each stage needs the one before it, so a failure leaves the later ones undone and rejects the
 * run.
 */
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";

export interface ServicesHooks {
  checkHealth(): boolean | Promise<boolean>;
  startServices(): Promise<void>;
  markReady(): void;
}

export class ServicesInitializationStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Starting services",
    timeoutMs: 15_000,
    severity: ErrorSeverity.DEGRADED,
    dependencies: ["initialize-core", "migration-pipeline"],
    weight: 2,
  };

  readonly id = "services-initialization";
  readonly #hooks: ServicesHooks;
  readonly #logger: NamedLogger;

  constructor(hooks: ServicesHooks, logger: NamedLogger) {
    this.#hooks = hooks;
    this.#logger = logger;
  }

  async run(): Promise<void> {
    // The await takes a plain boolean as well as a promise. A false result becomes an error, as
    // the step reports failure only by throwing.
    if (!(await this.#hooks.checkHealth())) {
      this.#logger.error("Handler health check failed");
      throw new Error("Critical Error: Handler health check failed");
    }
    await this.#hooks.startServices();
    // Not reached if the start rejects, so nothing is marked ready too early.
    this.#hooks.markReady();
    this.#logger.info("Services initialization complete");
  }
}
