/*
 * Connects context packages to the rest of the app: it builds one service with its own query
 * threads, offers the service's actions and passes the service's events to the bus. Whenever a
 * vault is selected, and once at start for a vault that is already active, it has the service
 * clear away what was left behind in that vault. This clearing runs in the background, so neither
 * the start nor the selection waits for it.
 */
import { ContextPackageEvents } from "../../../../shared/channels/context-packages.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { contextPackageChannelConfig } from "./context-package-channel-config.ts";
import { ContextPackageService, type ContextPackageServiceParts } from "./context-package-service.ts";
import { createContextPackageActions } from "./create-context-package-actions.ts";

export type ContextPackageParts = Pick<ContextPackageServiceParts, "contextService" | "dbInfra">;

/** Offers what the window and AI programs outside can do with context packages. */
export class ContextPackageSubsystem extends SubSystemBaseClass<typeof contextPackageChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.context-package");
  readonly #threads: VaultQueryThreads;
  readonly #service: ContextPackageService;

  constructor(eventBus: CentralEventBus, parts: ContextPackageParts) {
    super(eventBus, {
      subsystemName: "context-package-subsystem",
      channelConfig: contextPackageChannelConfig,
    });
    this.#threads = new VaultQueryThreads(parts.dbInfra);
    this.#service = new ContextPackageService({
      ...parts,
      threads: this.#threads,
      // The service holds no bus of its own; whatever it announces leaves through this subsystem's
      // publish.
      publishEvent: (eventType, payload) => this.publish(eventType, payload),
      logger: this.#logger,
    });
  }

  /** For other subsystems, which find this one by its token. */
  getService(): ContextPackageService {
    return this.#service;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.subscribe<{ vault?: { id?: unknown } }>(VaultEventType.VAULT_SELECTED, ({ vault }) => {
      // The id comes as unknown from the event, so a missing, empty or non-string one is passed
      // over. Nobody awaits the tidying, which is why #tidy has to catch its own errors.
      if (typeof vault?.id === "string" && vault.id) void this.#tidy(toVaultId(vault.id));
    });
    // It may have been selected before anybody listened.
    const activeVaultId = findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId();
    if (activeVaultId) void this.#tidy(toVaultId(activeVaultId));
    this.offerActions(createContextPackageActions(this.#service));
    // Comes after the actions are offered, so listeners can call them at once. Tidying may still
    // be under way.
    this.publish(ContextPackageEvents.SERVICE_INITIALIZED, { timestamp: Date.now() });
  }

  override async shutdown(): Promise<void> {
    // The service stops before the threads it was given, so that it isn't left working with
    // threads that are already closed.
    this.#service.shutdown();
    await super.shutdown();
    await this.#threads.shutdown();
  }

  async #tidy(vaultId: string): Promise<void> {
    try {
      // Both steps share one try: if abandoned jobs can't be marked, the deletion is skipped until
      // the vault is next tidied.
      await this.#service.failAbandonedJobs(vaultId);
      await this.#service.deleteWithContent(vaultId);
    } catch (error) {
      this.#logger.warn("Some context packages could not be cleared away", { vaultId, error });
    }
  }
}
