import type { ContextInfrastructure } from "../../database/context/context-infrastructure.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import type { ImportV2Subsystem } from "../../features/import-v2/orchestration/import-v2-subsystem.ts";
import type { FileSystemInfrastructure } from "../../filesystem/infrastructure/file-system-infrastructure.ts";
import type { IpcChannelBridge } from "../../interfaces/SubSystem/bridge/ipc-channel-bridge.ts";
import type { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import type { RedactorRegistry } from "../../services/action-registry/redactor-registry.ts";
import type { ActionWorkRuntime } from "../../services/action-registry/work/action-work-runtime.ts";
import type { AgentService } from "../../services/agent/agent-service.ts";
import type { ArchiveSubsystem } from "../../services/archive/archive-subsystem.ts";
import type { AugmentationSubsystem } from "../../services/augmentation/augmentation-subsystem.ts";
import type { TempDbConsumerRegistry } from "../../services/augmentation/jobs/temp-db-consumer-registry.ts";
import type { ApplicationUpdates } from "../../services/auto-update/application-updates.ts";
import type { CollectionSubsystem } from "../../services/collections/collection-subsystem.ts";
import type { ContextPackageSubsystem } from "../../services/context-packages/context-package-subsystem.ts";
import type { DataGridQuerySubsystem } from "../../services/data-grid/data-grid-query-subsystem.ts";
import type { DatastoreSubsystem } from "../../services/datastore/datastore-subsystem.ts";
import type { EmbeddingSubsystem } from "../../services/embeddings/embedding-subsystem.ts";
import type { LocalLlamaStatusStore } from "../../services/embeddings/local-llama-status-store.ts";
import type { QueryEmbeddings } from "../../services/embeddings/query/lazy-query-embedding.ts";
import type { PersistableEventRegistry } from "../../services/event-store/persistable-event-registry.ts";
import type { ExportV2Subsystem } from "../../services/export/export-v2-subsystem.ts";
import type { ExternalAgentRuntimeSubsystem } from "../../services/external-agent/external-agent-runtime-subsystem.ts";
import type { FidelityAnalysisSubsystem } from "../../services/fidelity/fidelity-analysis-subsystem.ts";
import type { GraphSubsystem } from "../../services/graph/graph-subsystem.ts";
import type { InboxSubsystem } from "../../services/inbox/inbox-subsystem.ts";
import type { LinkPreviewSubsystem } from "../../services/link-previews/link-preview-subsystem.ts";
import type { ManagedLlamaServerRuntime } from "../../services/local-models/managed-server/managed-llama-server-runtime.ts";
import type { UtilityModelInspector } from "../../services/local-models/utility-model-inspector.ts";
import type { MCPBridgeSubsystem } from "../../services/mcp-bridge/mcp-bridge-subsystem.ts";
import type { ModelCatalogSubsystem } from "../../services/model-catalog/model-catalog-subsystem.ts";
import type { ThreadObservabilitySubsystem } from "../../services/observability/thread-observability-subsystem.ts";
import type { PowerManagementSubsystem } from "../../services/power-management/power-management-subsystem.ts";
import type { ProjectSubsystem } from "../../services/projects/project-subsystem.ts";
import type { ReceiptStore } from "../../services/receipts/receipt-store.ts";
import type { SchedulerSubsystem } from "../../services/scheduler/scheduler-subsystem.ts";
import type { HybridSearch } from "../../services/search/hybrid-search.ts";
import type { EncryptionService } from "../../services/secrets/encryption-service.ts";
import type { SecretRepository } from "../../services/secrets/secret-repository.ts";
import type { SecretStore } from "../../services/secrets/secret-store.ts";
import type { SearchService } from "../../services/sessions/search-service.ts";
import type { SessionService } from "../../services/sessions/session-service.ts";
import type { FlagCache } from "../../services/settings/flag-cache.ts";
import type { SettingsService } from "../../services/settings/settings-service.ts";
import type { SettingsSubsystem } from "../../services/settings/settings-subsystem.ts";
import type { ShellSubsystem } from "../../services/shell/shell-subsystem.ts";
import type { SupportBundleSubsystem } from "../../services/support-bundle/support-bundle-subsystem.ts";
import type { UserService } from "../../services/users/user-service.ts";
import type { VaultSubsystem } from "../../services/vault/vault-subsystem.ts";
import type { VectorInfrastructure } from "../../services/vectors/vector-infrastructure.ts";
import type { ApplicationStartup } from "../../startup/application-startup.ts";
import type { AppLifecycleHandler } from "../../startup/life/app-lifecycle-handler.ts";
import type { RuntimeShutdownBarrier } from "../../startup/life/runtime-shutdown-barrier.ts";
import type { ProtocolManager } from "../../window/links/protocol-manager.ts";
import type { UserDataCleaner } from "../../window/user-data/user-data-cleaner.ts";
import type { WindowManager } from "../../window/window-manager.ts";
import type { CentralEventBus } from "../event-bus/central-event-bus.ts";
import type { EventManager } from "../events/event-manager.ts";
import type { LoggingConfigurationService } from "../logging/logging-configuration-service.ts";
import type { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { PlatformEnvironment } from "../platform/platform-environment.ts";
import type { WorkerPoolSubsystem } from "../workers/worker-pool-subsystem.ts";
import { ServiceToken } from "./service-token.ts";

/** Every name under which a shared service can be bound. */
export const ServiceTokens = {
  // environment and infrastructure
  PlatformEnvironment: new ServiceToken<PlatformEnvironment>("platform-environment"),
  FileSystemInfra: new ServiceToken<FileSystemInfrastructure>("file-system-infra"),
  DatabaseInfra: new ServiceToken<DatabaseInfrastructure>("database-infra"),
  ContextInfra: new ServiceToken<ContextInfrastructure>("context-infra"),
  // core lifecycle
  LoggerFactory: new ServiceToken("LoggerFactory"),
  OTelLoggerFactory: new ServiceToken<OTelLoggerFactory>("OTelLoggerFactory"),
  LoggingConfigurationService: new ServiceToken<LoggingConfigurationService>("LoggingConfigurationService"),
  EventManager: new ServiceToken<EventManager>("EventManager"),
  WindowManager: new ServiceToken<WindowManager>("WindowManager"),
  ProtocolManager: new ServiceToken<ProtocolManager>("ProtocolManager"),
  ApplicationStartup: new ServiceToken<ApplicationStartup>("ApplicationStartup"),
  AppLifecycleHandler: new ServiceToken<AppLifecycleHandler>("AppLifecycleHandler"),
  RuntimeShutdownBarrier: new ServiceToken<RuntimeShutdownBarrier>("RuntimeShutdownBarrier"),
  UserDataCleaner: new ServiceToken<UserDataCleaner>("UserDataCleaner"),
  // database
  DatabaseConnection: new ServiceToken("DatabaseConnection"),
  SettingsService: new ServiceToken<SettingsService>("SettingsService"),
  FlagCache: new ServiceToken<FlagCache>("flag-cache"),
  // encryption
  EncryptionService: new ServiceToken<EncryptionService>("EncryptionService"),
  SecretStore: new ServiceToken<SecretStore>("SecretStore"),
  SecretRepository: new ServiceToken<SecretRepository>("SecretRepository"),
  // agent and models
  AgentService: new ServiceToken<AgentService>("agent-service"),
  AgentRestart: new ServiceToken<{ restartAgents(): Promise<void> }>("agent-restart"),
  ExternalAgentRuntimeSubsystem: new ServiceToken<ExternalAgentRuntimeSubsystem>(
    "external-agent-runtime-subsystem",
  ),
  ModelCatalogSubsystem: new ServiceToken<ModelCatalogSubsystem>("model-catalog-subsystem"),
  ManagedLlamaServerRuntime: new ServiceToken<ManagedLlamaServerRuntime>("managed-llama-server-runtime"),
  LocalLlamaStatusStore: new ServiceToken<Pick<LocalLlamaStatusStore, "clear" | "getSnapshot">>(
    "local-llama-status-store",
  ),
  UtilityModelInspector: new ServiceToken<UtilityModelInspector>("utility-model-inspector"),
  AttachmentProcessor: new ServiceToken("AttachmentProcessor"),
  SchemaRegistry: new ServiceToken("schema-registry"),
  // actions and records
  ActionRegistry: new ServiceToken<ActionRegistry>("action-registry"),
  ActionWorkRuntime: new ServiceToken<ActionWorkRuntime>("action-work-runtime"),
  ReceiptStore: new ServiceToken<ReceiptStore>("receipt-store"),
  PersistableEventRegistry: new ServiceToken<PersistableEventRegistry>("persistable-event-registry"),
  RedactorRegistry: new ServiceToken<RedactorRegistry>("redactor-registry"),
  // bus
  CentralEventBus: new ServiceToken<CentralEventBus>("CentralEventBus"),
  IpcChannelBridge: new ServiceToken<IpcChannelBridge>("IpcChannelBridge"),
  // subsystems
  SessionService: new ServiceToken<SessionService>("session-service"),
  SearchService: new ServiceToken<SearchService>("search-service"),
  UserService: new ServiceToken<UserService>("user-service"),
  TagSubsystem: new ServiceToken("tag-subsystem"),
  SchedulerSubsystem: new ServiceToken<SchedulerSubsystem>("scheduler-subsystem"),
  AutoUpdateSubsystem: new ServiceToken<{ readonly updateCheckService: ApplicationUpdates }>(
    "auto-update-subsystem",
  ),
  WorkerPoolSubsystem: new ServiceToken<WorkerPoolSubsystem>("worker-pool-subsystem"),
  ImportV2Subsystem: new ServiceToken<ImportV2Subsystem>("import-v2-subsystem"),
  ExportV2Subsystem: new ServiceToken<ExportV2Subsystem>("export-v2-subsystem"),
  ThreadObservabilitySubsystem: new ServiceToken<ThreadObservabilitySubsystem>(
    "thread-observability-subsystem",
  ),
  DataGridQuerySubsystem: new ServiceToken<DataGridQuerySubsystem>("datagrid-query-subsystem"),
  VaultSubsystem: new ServiceToken<VaultSubsystem>("vault-subsystem"),
  DatastoreSubsystem: new ServiceToken<DatastoreSubsystem>("datastore-subsystem"),
  SettingsSubsystem: new ServiceToken<SettingsSubsystem>("settings-subsystem"),
  MCPBridgeSubsystem: new ServiceToken<MCPBridgeSubsystem>("mcp-bridge-subsystem"),
  PowerManagementSubsystem: new ServiceToken<PowerManagementSubsystem>("power-management-subsystem"),
  ProjectSubsystem: new ServiceToken<ProjectSubsystem>("project-subsystem"),
  KestruneTerminalSubsystem: new ServiceToken<{ setRendererReady(): void }>("kestrune-terminal-subsystem"),
  ShellSubsystem: new ServiceToken<ShellSubsystem>("shell-subsystem"),
  ArchiveSubsystem: new ServiceToken<ArchiveSubsystem>("archive-subsystem"),
  InboxSubsystem: new ServiceToken<InboxSubsystem>("inbox-subsystem"),
  LinkPreviewSubsystem: new ServiceToken<LinkPreviewSubsystem>("link-preview-subsystem"),
  SupportBundleSubsystem: new ServiceToken<SupportBundleSubsystem>("support-bundle-subsystem"),
  EmbeddingSubsystem: new ServiceToken<EmbeddingSubsystem>("embedding-subsystem"),
  FidelityAnalysisSubsystem: new ServiceToken<FidelityAnalysisSubsystem>("fidelity-analysis-subsystem"),
  TempDbConsumerRegistry: new ServiceToken<TempDbConsumerRegistry>("temp-db-consumer-registry"),
  AugmentationSubsystem: new ServiceToken<AugmentationSubsystem>("augmentation-subsystem"),
  GraphSubsystem: new ServiceToken<GraphSubsystem>("graph-subsystem"),
  VectorInfrastructure: new ServiceToken<VectorInfrastructure>("vector-infrastructure"),
  QueryEmbeddingService: new ServiceToken<QueryEmbeddings>("query-embedding-service"),
  HybridSearchService: new ServiceToken<HybridSearch>("hybrid-search-service"),
  CollectionSubsystem: new ServiceToken<CollectionSubsystem>("collection-subsystem"),
  ContextPackageSubsystem: new ServiceToken<ContextPackageSubsystem>("context-package-subsystem"),
} as const;
