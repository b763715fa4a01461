/*
 * Hands the startup steps the functions that create, bind and prepare the databases and the file
 * system. What the bootstrap makes goes back to its caller, and bindInfrastructure takes the parts
 * as arguments and puts them into the shared container, where later subsystems find them by token.
 * The platform environment and the event bus must be bound before these run.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { setupIpcInvokeChannels } from "../../window/setup-ipc-invoke-channels.ts";
import { bootstrapInfrastructure } from "../bootstrap/bootstrap-infrastructure.ts";
import type { InfrastructureHooks } from "../steps/infrastructure-init-step.ts";
import { registerAugmentationSubsystem } from "./register-augmentation-subsystem.ts";
import { registerEmbeddingServices } from "./register-embedding-services.ts";
import { registerVectorInfrastructure } from "./register-vector-infrastructure.ts";
import { setupSubsystemEnvironment } from "./subsystem-environment.ts";

const SINGLETON = { type: "singleton" };

const logger = OTelLoggerFactory.getLogger("kestrune.startup");
const container = DIContainer.getInstance();

/** What the start does, one after the other, to bring up the databases, the file system and all that needs them. */
export const infrastructureHooks: InfrastructureHooks = {
  bootstrapInfrastructure() {
    const shellEnv = container.resolve(ServiceTokens.PlatformEnvironment);
    return bootstrapInfrastructure({
      shellEnv,
      eventBus: container.resolve(ServiceTokens.CentralEventBus),
      appDataPath: shellEnv.getPath("userData"),
    });
  },

  bindInfrastructure({ filesystem, database, contextInfra }) {
    // Later subsystems resolve these three by token, so they are bound before anything is built on
    // top of them.
    container.rebind(ServiceTokens.FileSystemInfra, filesystem, SINGLETON);
    container.rebind(ServiceTokens.DatabaseInfra, database, SINGLETON);
    container.rebind(ServiceTokens.ContextInfra, contextInfra, SINGLETON);
    const eventBus = container.resolve(ServiceTokens.CentralEventBus);
    registerVectorInfrastructure(container, database.connectionManager, eventBus);
    // The binding is the only sign of success, as registerVectorInfrastructure returns nothing and
    // leaves the token unbound when sqlite-vec cannot be loaded. By then it has put fallback
    // answers on the embedding channels, which the embedding services need not replace.
    if (container.hasBinding(ServiceTokens.VectorInfrastructure)) {
      registerEmbeddingServices(container, database);
    }
    // Needs no store of vectors at this point, so it runs on both paths.
    registerAugmentationSubsystem(database);
  },

  async setupDatabases() {
    logger.info("ApplicationStartup setupDatabases started");
    try {
      await container.resolve(ServiceTokens.SettingsService).initialize();
    } catch (error) {
      logger.error("ApplicationStartup setupDatabases error", { error });
      // Thrown on after logging, so that the caller learns that the settings are not there.
      throw error;
    }
    logger.debug("ApplicationStartup: User initialization handled by UserService");
    logger.info("ApplicationStartup setupDatabase complete");
  },

  setupSubsystemEnvironment,

  // The application has no shortcuts outside its windows.
  async registerGlobalShortcuts() {},
  setupIpcInvokeChannels,
};
