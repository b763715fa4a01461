/*
 * Keeps one adapter for each provider kind, hands it out by kind, and stops them all together.
 * Kinds are listed in the order of registration.
 */
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExternalRuntimeAdapter } from "./external-runtime-adapter.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.external-agent");

export class ExternalRuntimeAdapterRegistry {
  readonly #adapters = new Map<ProviderKind, ExternalRuntimeAdapter>();

  register(adapter: ExternalRuntimeAdapter): void {
    const { providerKind } = adapter;
    // A second adapter would otherwise replace the first, which shutdown could then no longer
    // reach.
    if (this.#adapters.has(providerKind)) {
      throw new Error(`External runtime adapter already registered: ${providerKind}`);
    }
    this.#adapters.set(providerKind, adapter);
  }

  /**
   * Throws for a kind nobody registered, so callers needn't check for undefined.
   */
  get(providerKind: ProviderKind): ExternalRuntimeAdapter {
    const adapter = this.#adapters.get(providerKind);
    if (!adapter) throw new Error(`Unknown external runtime provider: ${providerKind}`);
    return adapter;
  }

  listProviderKinds(): ProviderKind[] {
    return [...this.#adapters.keys()];
  }

  /** One that fails doesn't keep the others from stopping their programs. */
  async shutdown(): Promise<void> {
    // All adapters are told to stop at once. A rejection is logged and swallowed, so the wait
    // below lasts until each has finished or failed.
    const stops = [...this.#adapters.values()].map(async (adapter) => {
      await adapter.shutdown().catch((error) => {
        const details = { providerKind: adapter.providerKind, error: messageOf(error) };
        logger.warn("External runtime adapter failed to stop", details);
      });
    });
    await Promise.all(stops);
  }
}
