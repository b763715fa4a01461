import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ProviderManager } from "./provider-manager.ts";

/** Whoever works with the providers, and knows whether there is any. */
export interface ProviderHost {
  getProviderManager(): ProviderManager;
  /** Whether there is a provider then. Without `force`, only a degraded host looks for one. Never fails. */
  reinitialize(force?: boolean): Promise<boolean>;
  isDegraded(): boolean;
  markDegraded(reason: string): void;
}

/** Holds the providers as long as there are no agents to work with them. */
export class PlainProviderHost implements ProviderHost {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");
  readonly #providers: ProviderManager;
  #isDegraded = false;

  constructor(providers: ProviderManager) {
    this.#providers = providers;
  }

  getProviderManager(): ProviderManager {
    return this.#providers;
  }

  isDegraded(): boolean {
    return this.#isDegraded;
  }

  markDegraded(reason: string): void {
    this.#isDegraded = true;
    this.#logger.warn("The assistant has no model provider", { reason });
  }

  async reinitialize(force = false): Promise<boolean> {
    if (!force && !this.#isDegraded) return true;
    await this.#providers.reinitialize();
    // A key that is still locked away counts: its provider is there as soon as the user opens the secure storage.
    const hasProvider = this.#providers.getProviderAvailability().size > 0;
    if (hasProvider) this.#isDegraded = false;
    else this.markDegraded("no-provider-available");
    return hasProvider;
  }
}
