import { ShellEventType, ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionRegistry } from "../action-registry/action-registry.ts";
import type { VaultSubsystem } from "../vault/vault-subsystem.ts";
import { deleteEarlierCopies } from "./opened-copies.ts";
import type { ShellOpenResult } from "./run-open-methods.ts";
import { createOpenFileAction, createOpenUrlAction, SHELL_DOMAIN } from "./shell-actions.ts";
import { type OpenResponse, shellChannelConfig } from "./shell-channel-config.ts";
import { type ShellOutcome, ShellService } from "./shell-service.ts";
import type { ShellTarget } from "./shell-target.ts";

/** Opens files, folders and addresses for the window and, after the user's approval, for agents. */
export class ShellSubsystem extends SubSystemBaseClass<typeof shellChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.shell");
  readonly #service = new ShellService(this.#logger);
  #actionRegistry: ActionRegistry | undefined;
  #vaultSubsystem: VaultSubsystem | undefined;

  constructor(eventBus: CentralEventBus) {
    super(eventBus, { subsystemName: "shell-subsystem", channelConfig: shellChannelConfig });
  }

  override async initialize(): Promise<void> {
    this.#resolveDependencies();
    await super.initialize();
    this.#answerRequests();
    this.#registerActions();
    void this.#deleteEarlierCopies();
    this.publish(ShellEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.#logger.info("Shell subsystem initialized");
  }

  override async shutdown(): Promise<void> {
    this.#logger.info("Shell subsystem shutting down");
    this.#actionRegistry?.deregisterDomain(SHELL_DOMAIN);
    this.#actionRegistry = undefined;
    await super.shutdown();
  }

  getService(): ShellService {
    return this.#service;
  }

  async handleOpenFile({ target }: { readonly target: ShellTarget }): Promise<OpenResponse> {
    return this.#announce(ShellEventType.FILE_OPENED, target, await this.#service.openFile(target));
  }

  async handleOpenUrl({ url }: { readonly url: string }): Promise<ShellOutcome> {
    const outcome = await this.#service.openUrl(url);
    if (!outcome.success) this.#announceFailure({ url, error: outcome.error ?? "Unknown error" });
    return outcome;
  }

  #answerRequests(): void {
    this.onIpcEvent(ShellIpcChannel.OPEN_FILE, (request) => this.handleOpenFile(request));
    this.onIpcEvent(ShellIpcChannel.OPEN_FOLDER, async ({ target }) =>
      this.#announce(ShellEventType.FOLDER_OPENED, target, await this.#service.openFolder(target)),
    );
    this.onIpcEvent(ShellIpcChannel.REVEAL, async ({ target }) => {
      const outcome = await this.#service.revealInExplorer(target);
      if (!outcome.success) {
        this.#announceFailure({ path: labelOf(target), error: outcome.error ?? "reveal failed" });
      }
      return outcome;
    });
    this.onIpcEvent(ShellIpcChannel.OPEN_URL, (request) => this.handleOpenUrl(request));
    this.onIpcEvent(ShellIpcChannel.OPEN_LOG_DIRECTORY, async () =>
      toResponse(await this.#service.openLogDirectory()),
    );
  }

  #announce(eventName: string, target: ShellTarget, result: ShellOpenResult): OpenResponse {
    const { success, method = "unknown", error = "Unknown error" } = result;
    if (success) this.publish(eventName, { path: labelOf(target), method, timestamp: Date.now() });
    else this.#announceFailure({ error });
    return toResponse(result);
  }

  #announceFailure(failure: { path?: string; url?: string; error: string }): void {
    this.publish(ShellEventType.OPEN_FAILED, { ...failure, timestamp: Date.now() });
  }

  #resolveDependencies(): void {
    const container = DIContainer.getInstance();
    try {
      if (container.hasBinding(ServiceTokens.ActionRegistry)) {
        this.#actionRegistry = container.resolve(ServiceTokens.ActionRegistry);
      }
      if (container.hasBinding(ServiceTokens.VaultSubsystem)) {
        this.#vaultSubsystem = container.resolve(ServiceTokens.VaultSubsystem);
      }
    } catch (error) {
      this.#logger.warn("[ShellSubsystem] Could not resolve dependencies from DI", {
        error: messageOf(error),
      });
    }
  }

  #registerActions(): void {
    if (!this.#actionRegistry) return;
    this.#actionRegistry.register(
      createOpenFileAction(this, (vaultId) => this.#nameOfVault(vaultId), isDatastoreOpenToAi),
    );
    this.#actionRegistry.register(createOpenUrlAction(this));
    this.#logger.info("[ShellSubsystem] Registered 2 shell domain actions");
  }

  /** Nobody waits for it: a vault's drive may be slow, or away. */
  async #deleteEarlierCopies(): Promise<void> {
    const vaults = findService(ServiceTokens.FileSystemInfra)?.vaultService;
    if (!vaults) return;
    const leave = (error: unknown) =>
      this.#logger.warn("Copies that other programs got stay until the next start", { error });
    for (const vaultId of (await vaults.getVaultIds().catch(leave)) ?? []) {
      await vaults.getVaultDataPath(vaultId).then(deleteEarlierCopies).catch(leave);
    }
  }

  async #nameOfVault(vaultId: string): Promise<string | undefined> {
    try {
      return (await this.#vaultSubsystem?.getVaultService().getVaultInfo(vaultId))?.name;
    } catch (error) {
      this.#logger.debug("A vault is shown without its name", { vaultId, error: messageOf(error) });
      return undefined;
    }
  }
}

async function isDatastoreOpenToAi(vaultId: string, datastoreGuid: string): Promise<boolean> {
  const container = DIContainer.getInstance();
  if (!container.hasBinding(ServiceTokens.DatastoreSubsystem)) return false;
  const { service } = container.resolve(ServiceTokens.DatastoreSubsystem);
  return (await service.findDatastoreOpenToAi(vaultId, { column: "guid", value: datastoreGuid })) !== null;
}

function toResponse({ success, method, error }: ShellOpenResult): OpenResponse {
  return { success, method, error };
}

/** Names a target in events, also one that can't be resolved. */
function labelOf(target: ShellTarget): string {
  if (target.type === "physical") return target.path;
  const vault = `vault://${target.vaultId || "unknown"}`;
  const datastore = `${vault}/datastores/${target.datastoreGuid}`;
  if (target.type === "resource") return `${datastore}#${target.resourceUri}`;
  const { resourcePath } = target;
  if (!resourcePath) return datastore;
  return resourcePath.startsWith("datastores/") ? `${vault}/${resourcePath}` : `${datastore}/${resourcePath}`;
}
