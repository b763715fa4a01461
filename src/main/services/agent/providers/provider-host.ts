import type { ProviderManager } from "./provider-manager.ts";

/** Whoever works with the providers, and knows whether there is any. */
export interface ProviderHost {
  getProviderManager(): ProviderManager;
  /** Whether there is a provider then. Without `force`, only a degraded host looks for one. Never fails. */
  reinitialize(force?: boolean): Promise<boolean>;
  readonly isDegraded: boolean;
}
