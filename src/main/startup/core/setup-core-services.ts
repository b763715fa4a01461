import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { EventManager } from "../../core/events/event-manager.ts";
import { createLoggingConfig } from "../../core/logging/create-logging-config.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { createAppEnvironment } from "../../core/platform/platform-environment.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { ImportV2Subsystem } from "../../features/import-v2/orchestration/import-v2-subsystem.ts";
import { IpcChannelBridge } from "../../interfaces/SubSystem/bridge/ipc-channel-bridge.ts";
import { RedactorRegistry } from "../../services/action-registry/redactor-registry.ts";
import { DataGridQuerySubsystem } from "../../services/data-grid/data-grid-query-subsystem.ts";
import { bridgeManagedRuntimeEventsToBus } from "../../services/local-models/managed-server/bridge-managed-runtime-events-to-bus.ts";
import { ManagedLlamaServerRuntime } from "../../services/local-models/managed-server/managed-llama-server-runtime.ts";
import { PowerManagementSubsystem } from "../../services/power-management/power-management-subsystem.ts";
import { SchedulerSubsystem } from "../../services/scheduler/scheduler-subsystem.ts";
import { EncryptionService } from "../../services/secrets/encryption-service.ts";
import { SecretRepository } from "../../services/secrets/secret-repository.ts";
import { SecretStore } from "../../services/secrets/secret-store.ts";
import { SettingsService } from "../../services/settings/settings-service.ts";
import { ProtocolManager } from "../../window/links/protocol-manager.ts";
import { UserDataCleaner } from "../../window/user-data/user-data-cleaner.ts";
import { WindowManager } from "../../window/window-manager.ts";
import { ApplicationStartup } from "../application-startup.ts";
import { AppLifecycleHandler } from "../life/app-lifecycle-handler.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";
import { getMigrationReadinessBarrier } from "../migration/migration-readiness-barrier.ts";
import { bindActionRegistry } from "./bind-action-registry.ts";
import { loadDevelopmentConfig } from "./load-development-config.ts";

const SINGLETON = { type: "singleton" };
const MAX_WORKER_THREADS = 6;

const logger = OTelLoggerFactory.getLogger("kestrune.startup.setup-core-services");

/** Binds what exists before the desktop is ready. Classes are created when they are first asked for. */
export function setupCoreServices(container: DIContainer): void {
  try {
    bindCoreServices(container);
  } catch (error) {
    logger.error("A core service could not be set up", { error });
    throw new Error("Error setting up core services");
  }
}

function bindCoreServices(container: DIContainer): void {
  const { application, power, requests } = getPlatformShell();
  const environment = createAppEnvironment(application);
  container.bind(ServiceTokens.PlatformEnvironment, environment, SINGLETON);
  const bus = new CentralEventBus();
  container.bind(ServiceTokens.CentralEventBus, bus, SINGLETON);
  const developmentConfig = loadDevelopmentConfig();
  const loggers = OTelLoggerFactory.initialize(createLoggingConfig(developmentConfig, application.version));
  container.bind(ServiceTokens.OTelLoggerFactory, loggers, SINGLETON);
  logger.info("Development configuration loaded", { ...developmentConfig.logging });
  logger.info("Platform environment initialized", {
    userDataPath: environment.getPath("userData"),
    appPath: environment.getAppPath(),
    isPackaged: environment.isPackaged,
    appName: environment.appName,
  });
  container.bind(ServiceTokens.IpcChannelBridge, new IpcChannelBridge(requests, bus), SINGLETON);
  const managedServer = new ManagedLlamaServerRuntime({ emitEvent: bridgeManagedRuntimeEventsToBus(bus) });
  container.bind(ServiceTokens.ManagedLlamaServerRuntime, managedServer, SINGLETON);

  bindActionRegistry(container, bus);
  const actions = container.resolve(ServiceTokens.ActionRegistry);
  const redactors = new RedactorRegistry((actionId) => actions.findRedactingAction(actionId));
  container.bind(ServiceTokens.RedactorRegistry, redactors, SINGLETON);
  const scheduler = new SchedulerSubsystem(bus, () => getMigrationReadinessBarrier().whenReady());
  container.bind(ServiceTokens.SchedulerSubsystem, scheduler, SINGLETON);
  const workerPool = new WorkerPoolSubsystem(bus, {
    logger: OTelLoggerFactory.getLogger("kestrune.services.worker-pool"),
    globalMaxThreads: MAX_WORKER_THREADS,
  });
  reportStart("WorkerPoolSubsystem", workerPool.initialize());
  container.bind(ServiceTokens.WorkerPoolSubsystem, workerPool, SINGLETON);
  const powerManagement = new PowerManagementSubsystem(bus, power, power);
  reportStart(
    "PowerManagementSubsystem",
    application.whenReady().then(() => powerManagement.initialize()),
  );
  container.bind(ServiceTokens.PowerManagementSubsystem, powerManagement, SINGLETON);

  bindImports(container, bus);

  container.bind(ServiceTokens.EventManager, EventManager, SINGLETON);
  container.bind(ServiceTokens.WindowManager, WindowManager, SINGLETON);
  container.bind(ServiceTokens.ProtocolManager, ProtocolManager, SINGLETON);
  container.bind(ServiceTokens.AppLifecycleHandler, AppLifecycleHandler, SINGLETON);
  container.bind(ServiceTokens.RuntimeShutdownBarrier, getRuntimeShutdownBarrier(), SINGLETON);
  container.bind(ServiceTokens.UserDataCleaner, UserDataCleaner, SINGLETON);
  container.bind(ServiceTokens.ApplicationStartup, ApplicationStartup, SINGLETON);
  container.bind(ServiceTokens.EncryptionService, EncryptionService, SINGLETON);
  container.bind(ServiceTokens.SecretStore, SecretStore, SINGLETON);
  container.bind(ServiceTokens.SecretRepository, SecretRepository, SINGLETON);
  container.bind(ServiceTokens.SettingsService, SettingsService, SINGLETON);
  container.bind(ServiceTokens.DataGridQuerySubsystem, new DataGridQuerySubsystem(bus), SINGLETON);
}

function bindImports(container: DIContainer, bus: CentralEventBus): void {
  const envImportV2Enabled = process.env.IMPORT_V2_ENABLED;
  const importV2Enabled = envImportV2Enabled !== "false";
  logger.info("ImportV2 feature flags evaluated", { importV2Enabled, envImportV2Enabled });
  if (importV2Enabled) {
    logger.info("Creating ImportV2Subsystem instance");
    container.bind(ServiceTokens.ImportV2Subsystem, new ImportV2Subsystem(bus), SINGLETON);
    logger.info("ImportV2Subsystem registered for environment setup");
  } else logger.info("ImportV2Subsystem not registered");
}

/** The start goes on meanwhile, and without a service that fails. */
function reportStart(name: string, start: Promise<void>): void {
  start.then(
    () => logger.info(`${name} initialized`),
    (error: unknown) => logger.error(`Failed to initialize ${name}`, { error }),
  );
}
