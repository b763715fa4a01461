/*
 * Describes what the bootstrap takes and what it returns. The environment and the event bus pass
 * through unchanged, while the other members of the result are created during the run.
 */
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { PlatformEnvironment } from "../../core/platform/platform-environment.ts";
import type { ContextInfrastructure } from "../../database/context/context-infrastructure.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import type { FileSystemInfrastructure } from "../../filesystem/infrastructure/file-system-infrastructure.ts";

export interface BootstrapOptions {
  readonly shellEnv: PlatformEnvironment;
  readonly eventBus: CentralEventBus;
  /** The user-data folder. */
  readonly appDataPath: string;
  /**
   * Names the vault that a first launch creates; later launches leave existing names alone.
   */
  readonly defaultVaultConfig?: { readonly name: string };
}

/** What every feature of the application stands on. */
export interface BootstrapResult {
  readonly shellEnv: PlatformEnvironment;
  readonly eventBus: CentralEventBus;
  readonly database: DatabaseInfrastructure;
  readonly filesystem: FileSystemInfrastructure;
  readonly contextInfra: ContextInfrastructure;
  readonly firstLaunch: FirstLaunchResult;
}

/**
 * The user and the vault are both set after a first launch and both absent otherwise. The vault's
 * path is its data folder, not its database file.
 */
export interface FirstLaunchResult {
  readonly wasFirstLaunch: boolean;
  readonly defaultUser?: { readonly id: string; readonly username: string };
  readonly defaultVault?: { readonly id: string; readonly name: string; readonly path: string };
}
