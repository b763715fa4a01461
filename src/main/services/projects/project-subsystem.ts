import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import { ProjectEntity, ProjectEventType } from "../../../../shared/channels/projects.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { AgentStorage } from "../agent/agents/agent-storage.ts";
import { StandingApprovals } from "../agent/approvals/standing-approvals.ts";
import { answerDocumentRequests } from "./answer-document-requests.ts";
import { answerProjectRequests } from "./answer-project-requests.ts";
import { type AnnounceChange, createChangeAnnouncer, PROJECT_SUBSYSTEM } from "./create-change-announcer.ts";
import { createDocumentActions } from "./document-actions.ts";
import { DocumentHandlers } from "./document-handlers.ts";
import { findProjectSchedules } from "./find-project-schedules.ts";
import { createProjectActions } from "./project-actions.ts";
import { projectChannelConfig } from "./project-channel-config.ts";
import { ProjectHandlers } from "./project-handlers.ts";
import { ProjectService } from "./project-service.ts";
import { type ProjectVaultParts, ProjectVaults } from "./project-vaults.ts";
import { reconcileProjectAgents } from "./reconcile-project-agents.ts";
import { SavedSearchUpkeep } from "./scope/saved-search-upkeep.ts";

/** After which there may be more for a saved search to find. */
const OCCASIONS_TO_SEARCH = [
  ImportRunEventType.IMPORT_COMPLETED,
  ImportRunEventType.UPDATE_COMPLETED,
  ImportRunEventType.REPARSE_COMPLETED,
  DatastoreEventType.REWIND_COMPLETED,
  DatastoreEventType.AI_ACCESS_UPDATED,
  DatastoreEventType.DATASOURCE_AI_ACCESS_UPDATED,
  VaultEventType.REHYDRATION_COMPLETED,
];

/** Through which the window, agents and the other subsystems reach projects. */
export class ProjectSubsystem extends SubSystemBaseClass<typeof projectChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.project");
  readonly #announceChange: AnnounceChange;
  readonly #agentStorage: AgentStorage;
  readonly #service: ProjectService;
  readonly #handlers: ProjectHandlers;
  readonly #vaults: ProjectVaults;
  readonly #scannedVaults = new Set<string>();
  readonly #savedSearches = new SavedSearchUpkeep((vaultId) => this.#searchAnew(vaultId));

  constructor(eventBus: CentralEventBus, parts: ProjectVaultParts) {
    super(eventBus, { subsystemName: PROJECT_SUBSYSTEM, channelConfig: projectChannelConfig });
    this.#vaults = new ProjectVaults(parts);
    this.#announceChange = createChangeAnnouncer(eventBus);
    const actors = createSystemDatabaseAPI();
    this.#agentStorage = new AgentStorage(actors);
    this.#service = new ProjectService({
      vaults: this.#vaults,
      agentStorage: this.#agentStorage,
      standingApprovals: new StandingApprovals(
        () => actors.get("actors.db"),
        (agentId) => this.#handlers.forgetAgent(agentId),
      ),
      hearOfSearches: (project) => this.#announceChange(project, "update", ProjectEntity.SCOPE_RULES),
    });
    this.#handlers = new ProjectHandlers({
      service: this.#service,
      logger: this.#logger,
      publish: (eventType, payload) => this.publish(eventType, { ...payload, timestamp: Date.now() }),
      announceChange: this.#announceChange,
      findAgents: () => findService(ServiceTokens.AgentService),
      findSchedules: async ({ datastoreId }, vaultId) => {
        const vault = await this.#vaults.find(vaultId);
        return vault && findProjectSchedules(vault, datastoreId, this.#logger);
      },
    });
  }

  getService(): ProjectService {
    return this.#service;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.subscribe<{ vault?: { id?: unknown } }>(VaultEventType.VAULT_SELECTED, ({ vault }) => {
      if (typeof vault?.id === "string" && vault.id) void this.#scanVault(toVaultId(vault.id));
    });
    this.subscribe<{ vaultId: string }>(VaultEventType.REHYDRATION_COMPLETED, ({ vaultId }) => {
      this.#scannedVaults.delete(toVaultId(vaultId));
    });
    const activeVaultId = findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId();
    if (activeVaultId) void this.#scanVault(toVaultId(activeVaultId));
    for (const event of OCCASIONS_TO_SEARCH) {
      this.subscribe<{ vaultId: string }>(event, ({ vaultId }) => {
        this.#savedSearches.request(toVaultId(vaultId));
      });
    }
    answerProjectRequests(this, this.#service, this.#handlers);
    this.offerActions(createProjectActions(this.#service, this.#handlers));
    this.#offerDocuments();
    this.publish(ProjectEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
  }

  override async shutdown(): Promise<void> {
    await super.shutdown();
    await this.#vaults.shutdown();
  }

  #offerDocuments(): void {
    const handlers = new DocumentHandlers({
      documents: this.#service,
      logger: this.#logger,
      announceChange: this.#announceChange,
    });
    answerDocumentRequests(this, handlers);
    this.offerActions(createDocumentActions(this.#service, handlers));
  }

  async #searchAnew(vaultId: string): Promise<void> {
    try {
      await this.#service.searchAnew(vaultId);
    } catch (error) {
      const message = "[ProjectSubsystem] Saved searches did not run again";
      this.#logger.warn(message, { vaultId, error });
    }
  }

  /** Once for each vault, until that is rebuilt: afterwards projects and agents come and go together. */
  async #scanVault(vaultId: string): Promise<void> {
    if (this.#scannedVaults.has(vaultId)) return;
    this.#scannedVaults.add(vaultId);
    // The end of the application may have cut off a search.
    this.#savedSearches.request(vaultId);
    const parts = { agentStorage: this.#agentStorage, service: this.#service, logger: this.#logger };
    await reconcileProjectAgents(vaultId, parts);
    await this.#service.deleteFormerFiles(vaultId);
    await this.#service.restoreMissingAgents(vaultId).catch((error: unknown) => {
      this.#logger.warn("[ProjectSubsystem] Could not restore missing project agents", { vaultId, error });
    });
  }
}
