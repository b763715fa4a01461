/*
 * Brings up the core services through hooks that are handed in, in a way that allows another try.
 * Calls that overlap share one attempt. The result of the bootstrap and the note that it was bound
 * outlive a failed attempt, while the hooks after them run again in a new one. Failures are logged
 * and passed on, so the caller learns of them.
 */
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { BootstrapResult } from "../bootstrap/bootstrap-result.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";

/** The step's work, in the order in which it is done. */
export interface InfrastructureHooks {
  bootstrapInfrastructure(): Promise<BootstrapResult>;
  bindInfrastructure(result: BootstrapResult): void;
  setupDatabases(): Promise<void>;
  setupSubsystemEnvironment(): Promise<void>;
  registerGlobalShortcuts(): Promise<void>;
  setupIpcInvokeChannels(): void;
}

/** Opens the databases and binds the services that stand on them. */
export class InfrastructureInitStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Initializing core services",
    timeoutMs: 30_000,
    retryable: true,
    maxRetries: 3,
    severity: ErrorSeverity.RECOVERABLE,
    dependencies: ["directories", "protocol-bootstrap"],
    weight: 3,
  };

  readonly id = "initialize-core";
  readonly #hooks: InfrastructureHooks;
  readonly #logger: NamedLogger;
  /**
   * Set only while an attempt is at work.
   */
  #attempt: Promise<void> | undefined;
  #infrastructure: BootstrapResult | undefined;
  #isBound = false;

  constructor(hooks: InfrastructureHooks, logger: NamedLogger) {
    this.#hooks = hooks;
    this.#logger = logger;
  }

  /** An attempt that took too long is still at work: the next one joins it, as two would disturb each other. */
  run(): Promise<void> {
    // The field is emptied before the returned promise settles, so a caller that sees the failure
    // and calls again at once gets a new attempt, not the failed one.
    this.#attempt ??= this.#initialize().finally(() => {
      this.#attempt = undefined;
    });
    return this.#attempt;
  }

  async #initialize(): Promise<void> {
    this.#logger.info("InfrastructureInitStep started");
    try {
      // A rejection leaves the field undefined, and the next attempt bootstraps again. A result
      // stays, even if the databases fail afterwards.
      this.#infrastructure ??= await this.#hooks.bootstrapInfrastructure();
      this.#bind(this.#infrastructure);
      await this.#hooks.setupDatabases();
      await this.#hooks.setupSubsystemEnvironment();
      await this.#hooks.registerGlobalShortcuts();
      this.#hooks.setupIpcInvokeChannels();
      this.#logger.info("InfrastructureInitStep complete");
    } catch (error) {
      this.#logger.error("InfrastructureInitStep failed", { error });
      throw error;
    }
  }

  #bind(infrastructure: BootstrapResult): void {
    if (this.#isBound) {
      this.#logger.info("Infrastructure bindings already applied; skipping duplicate bind");
      return;
    }
    this.#hooks.bindInfrastructure(infrastructure);
    // Set after the hook has returned: a bind that throws is tried again.
    this.#isBound = true;
  }
}
