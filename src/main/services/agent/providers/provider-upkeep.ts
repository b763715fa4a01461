/*
 * Creates the host of the providers when it is first needed and brings it up to date when keys,
 * flags, the secure storage or the local server change. Most changes run through refreshProviders,
 * which sets everything up anew and then announces whether the assistant is degraded; a deleted
 * key only unregisters its provider. The loading promise is shared by those who ask at the same
 * time and forgotten on failure, so that a later call can try again. Work on the local server also
 * asks the model catalogue for a refresh.
 */
import type { AgentStatus } from "../../../../../shared/channels/agent.ts";
import { type SecretEventData, SecretEventType } from "../../../../../shared/channels/secrets.ts";
import type {
  LocalServerConfigState,
  LocalServerReachabilityWire,
} from "../../../../../shared/models/local-server-state.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  getLocalServerConfigState,
  type LocalServerConfigDeps,
  setLocalServerAddress,
  setLocalServerConfigState,
  toLocalServerReachabilityWire,
} from "../../model-catalog/local-server/local-server-config-state.ts";
import { resolveLocalServerConfigStore } from "../../model-catalog/local-server/local-server-config-store.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { findCredentialOfScope } from "../credentials/provider-credentials.ts";
import type { ProviderHost } from "./provider-host.ts";
import type { ProviderManager } from "./provider-manager.ts";
import { LOCAL_GEMMA_FLAG } from "./resolve-local-gemma-config.ts";

export interface ProviderUpkeepParts<Host> {
  /** Called when somebody first needs the providers. */
  readonly createHost: () => Promise<Host>;
  readonly announceStatus: (status: AgentStatus) => void;
}

type Subscribe = (eventType: string, handler: (data: SecretEventData) => Promise<unknown>) => unknown;

export type LocalServerRefresh = LocalServerReachabilityWire & { readonly success: boolean };

/**
 * What both failures of refreshLocalServer have in common; each adds its own error text.
 */
const UNREACHED = { success: false, configured: false, reachable: false, modelIds: [] } as const;

/** Keeps the assistant's providers in step with the user's keys and the models on this computer, without a restart. */
export class ProviderUpkeep<Host extends ProviderHost = ProviderHost> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");
  readonly #parts: ProviderUpkeepParts<Host>;
  /**
   * Set as soon as loading begins, while #host waits for its success. Code that can't wait reads
   * #host and has to cope with undefined.
   */
  #loading: Promise<Host> | undefined;
  #host: Host | undefined;
  /**
   * True from the start of a set-up, not from its end, so that later callers join it instead of
   * starting another.
   */
  #areSetUp = false;
  #waking: Promise<void> | undefined;

  constructor(parts: ProviderUpkeepParts<Host>) {
    this.#parts = parts;
  }

  /** Undefined until somebody has needed the providers. */
  getProviderManager(): ProviderManager | undefined {
    return this.#host?.getProviderManager();
  }

  /** Its providers need not be set up yet. */
  async getHost(): Promise<Host> {
    this.#loading ??= this.#parts.createHost();
    try {
      this.#host = await this.#loading;
      return this.#host;
    } catch (error) {
      // Without this the rejected promise would be handed to each later caller, and the providers
      // could not recover before a restart.
      this.#loading = undefined;
      throw error;
    }
  }

  /** Undefined where nobody has needed it yet. */
  async findHost(): Promise<Host | undefined> {
    // Waits for a host that is still loading, but never starts one. A loading that fails counts as
    // no host.
    return this.#loading?.catch(() => undefined);
  }

  /** Has the providers set up, unless that is done, and announces them. Never fails. */
  async wakeProviders(): Promise<void> {
    if (!this.#areSetUp) {
      // Set before anything is awaited, so a second caller skips this block and waits for the same
      // promise.
      this.#areSetUp = true;
      this.#waking = this.#setUpProviders();
    }
    // When refreshProviders did the setting up, there is nothing to wait for here and the call
    // returns at once.
    await this.#waking;
  }

  /** Whether there is no model to answer with. A model server may have been started since somebody last looked for one. */
  async isDegraded(): Promise<boolean> {
    const host = await this.getHost();
    // A look at the server may register models, so the host's state is read once more afterwards.
    // Rejects where the host can't be created.
    if (host.isDegraded) await this.refreshLocalServer();
    return host.isDegraded;
  }

  /** Reads keys and settings anew. Whether the assistant has a provider then. */
  async refreshProviders(reason: string, details: Readonly<Record<string, unknown>> = {}): Promise<boolean> {
    try {
      const host = await this.getHost();
      const wasDegraded = host.isDegraded;
      this.#logger.info("Agent provider configuration changed, reinitializing", {
        reason,
        details,
        wasDegraded,
      });
      // Marks the set-up as begun, so that wakeProviders doesn't start one of its own beside it.
      this.#areSetUp = true;
      const success = await host.reinitialize(true);
      this.#logger.info("Reinitialization result", { reason, success, isDegraded: host.isDegraded });
      if (!success) {
        this.#logger.error("Reinitialization failed after provider configuration change", { reason });
      }
      // Also announced when the set-up reports no success, since the providers may have changed
      // anyway. An exception skips it.
      this.#announceStatus();
      return success;
    } catch (error) {
      this.#logger.error("Error during provider reinitialization", { reason, error });
      return false;
    }
  }

  /** Stored keys can be read from then on. Whoever needs the providers later finds them anyway. */
  async followSecureStorage(opening: Promise<void>): Promise<void> {
    await opening;
    // Where nobody has woken the providers, nothing is loaded for the sake of the storage; the
    // first set-up will find it open.
    if (this.#areSetUp) await this.refreshProviders("secure-storage-opened");
  }

  subscribeToSecretEvents(subscribe: Subscribe): void {
    subscribe(SecretEventType.STORED, async ({ scope, isUpdate }) => {
      // Secrets that belong to no model provider, such as a Telegram token, must not set off a
      // set-up.
      if (!findCredentialOfScope(scope)) return;
      const isDegraded = this.#host?.isDegraded;
      this.#logger.info("LLM credential stored, reinitializing", { scope, isUpdate, isDegraded });
      await this.refreshProviders("llm-credential-stored", { scope, isUpdate });
    });
    subscribe(SecretEventType.DELETED, async ({ scope }) => {
      const providerId = findCredentialOfScope(scope)?.providerId;
      // A key that goes needs no new set-up: removing its one provider leaves the others and their
      // clients untouched.
      if (providerId) await this.#forgetProvider(scope, providerId);
    });
  }

  /** The model inside the application comes and goes with its switch. */
  async followFlag(changedFlag: string): Promise<void> {
    if (changedFlag === LOCAL_GEMMA_FLAG) await this.refreshProviders("local-gemma-switched");
  }

  async refreshLocalServer(): Promise<LocalServerRefresh> {
    let providers: ProviderManager;
    try {
      // Kept apart from the refresh below, so that a host that can't be loaded gives a fixed
      // message instead of its inner error.
      providers = (await this.getHost()).getProviderManager();
    } catch (error) {
      this.#logger.error("Refresh local server models error", { error });
      return { ...UNREACHED, error: "Provider manager is not ready" };
    }
    try {
      const reachability = await providers.refreshLocalServerModels();
      // Only requested, not awaited; the answer goes back before the catalogue has caught up.
      this.requestCatalogRecompute("local-server refresh");
      return { success: true, ...toLocalServerReachabilityWire(reachability) };
    } catch (error) {
      this.#logger.error("Refresh local server models error", { error });
      return { ...UNREACHED, error: error instanceof Error ? error.message : "Unknown error" };
    }
  }

  async getLocalServerConfig(): Promise<LocalServerConfigState> {
    return getLocalServerConfigState(this.resolveLocalServerConfigDeps());
  }

  async setLocalServerAddress(address: string): Promise<LocalServerConfigState> {
    // The dependencies below look up the manager without waiting and would find none before the
    // host is loaded. Reading the settings, as in getLocalServerConfig, does without it and loads
    // nothing.
    await this.getHost();
    return setLocalServerAddress(address, this.resolveLocalServerConfigDeps());
  }

  async setLocalServerConfig(enabled: boolean): Promise<LocalServerConfigState> {
    await this.getHost();
    return setLocalServerConfigState(enabled, this.resolveLocalServerConfigDeps());
  }

  resolveLocalServerConfigDeps(): LocalServerConfigDeps {
    return {
      getActiveUserId: () => getFlagCache().getCurrentUserId(),
      getStore: resolveLocalServerConfigStore,
      // A function, so that a host loaded after this object was made is still found.
      getProviderManager: () => this.getProviderManager(),
      recomputeCatalog: () => this.requestCatalogRecompute("local-server config change"),
    };
  }

  /** Returns at once; the catalogue announces by itself what has changed. Never fails. */
  requestCatalogRecompute(reason: string): void {
    try {
      // Where the catalogue's service can't be found, nothing is requested.
      findService(ServiceTokens.ModelCatalogSubsystem)?.requestRefresh(reason);
    } catch (error) {
      this.#logger.warn("Model-catalog recompute after local-server change failed", { reason, error });
    }
  }

  async #setUpProviders(): Promise<void> {
    try {
      await (await this.getHost()).reinitialize(true);
      this.#announceStatus();
    } catch (error) {
      // Lets the next wakeProviders try again. A set-up that merely returns false is not undone
      // here and is announced like any other.
      this.#areSetUp = false;
      this.#logger.error("The providers could not be set up", { error });
    }
  }

  async #forgetProvider(scope: string, providerId: string): Promise<void> {
    // Nobody has needed the providers yet: there is nothing to forget.
    const host = await this.findHost();
    this.#logger.info("LLM credential deleted, unregistering provider", {
      scope,
      providerId,
      isDegraded: host?.isDegraded,
    });
    // If a set-up is running, the manager remembers this removal and applies it to the new
    // registry too.
    const removed = host?.getProviderManager().unregister(providerId) ?? false;
    this.#logger.info("Provider removed after credential deletion", { scope, providerId, removed });
    this.#announceStatus();
  }

  #announceStatus(): void {
    // Without a host nothing is known to be wrong, so the assistant is not reported as degraded.
    this.#parts.announceStatus({ isDegraded: this.#host?.isDegraded ?? false });
  }
}
