/*
 * Wires the parts of the file system together and keeps the result in a module variable, so that
 * the process shares one set. The vault service comes first, since the "vault" provider finds its
 * folders through it. The VFS then gets its three providers and is handed to whatever reads,
 * writes or watches files. initializeFileSystem has to run before getFileSystemInfrastructure,
 * which builds nothing.
 */
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { getUserDataPath } from "../../core/platform/common-user-path.ts";
import type { PlatformEnvironment } from "../../core/platform/platform-environment.ts";
import type { VaultDatabaseSQLite } from "../../database/vault/vault-database-sqlite.ts";
import { FileAccessInterface } from "../access/file-access-interface.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { SystemStorageAdapter } from "../adapters/system-storage-adapter.ts";
import { VaultStorageAdapter } from "../adapters/vault-storage-adapter.ts";
import { FileSystemCache } from "../cache/file-system-cache.ts";
import { OperationQueue } from "../cache/operation-queue.ts";
import { ContentHasher } from "../hashing/content-hasher.ts";
import { QuotaTracker } from "../quota/quota-tracker.ts";
import { VFS } from "../registry/vfs.ts";
import { TransactionManager } from "../transactions/transaction-manager.ts";
import { VaultPathResolver } from "../vaults/vault-path-resolver.ts";
import { VaultService } from "../vaults/vault-service.ts";
import { FileWatcher } from "../watcher/file-watcher.ts";
import type { FileWatcherConfig } from "../watcher/file-watcher-config.ts";
import type { FileSystemInfrastructure } from "./file-system-infrastructure.ts";

/**
 * Everything is optional, and it counts in the first successful call only.
 */
export interface FileSystemConfig {
  /** The user's documents folder. */
  readonly localRoot?: string;
  /**
   * Gives the folders for user data and temporary files. Without it, they come from
   * getUserDataPath and the operating system.
   */
  readonly appEnv?: Pick<PlatformEnvironment, "getPath">;
  /** `maxSize` is in bytes. */
  readonly cache?: { readonly maxSize?: number; readonly maxEntries?: number };
  readonly concurrency?: { readonly maxConcurrent?: number };
  /**
   * Replaces the default configuration as a whole: whoever passes one has to repeat the ignored
   * patterns they want to keep.
   */
  readonly watcher?: FileWatcherConfig;
}

/**
 * Keeps the watcher away from the contents of version control and packages, and from files that
 * editors and systems write on the side.
 */
const DEFAULT_WATCHER_CONFIG: FileWatcherConfig = {
  ignored: ["**/.git/**", "**/node_modules/**", "**/.DS_Store", "**/*.swp", "**/*.tmp"],
};

/**
 * Undefined until a build has succeeded, and not reset in this module.
 */
let infrastructure: FileSystemInfrastructure | undefined;

/** Builds the process's file system. Later calls get what the first one built, whatever they ask for. */
export function initializeFileSystem(
  eventBus: CentralEventBus,
  config: FileSystemConfig,
  vaultDatabase: VaultDatabaseSQLite | undefined,
): FileSystemInfrastructure {
  // Comes before the check of the database, so later callers may leave the database out.
  if (infrastructure) return infrastructure;
  if (!vaultDatabase) throw new Error("Vault database not provided to initializeFileSystem");

  const appDataPath = config.appEnv?.getPath("userData") ?? getUserDataPath();
  const temporaryFolder = config.appEnv?.getPath("temp") ?? tmpdir();
  const vaultService = new VaultService(vaultDatabase, { appDataPath });
  const vfs = new VFS();
  // Paths of this scheme name a vault by its id, and the resolver asks the vault service where
  // that vault lies.
  vfs.registerProvider("vault", new VaultStorageAdapter(new VaultPathResolver(vaultService)));
  vfs.registerProvider("app", new AppStorageAdapter(appDataPath));
  vfs.registerProvider("system", new SystemStorageAdapter());

  // The variable is set only once every constructor has returned. If one throws, it stays
  // undefined and the next call builds anew. Sizes and limits that the configuration leaves out
  // are passed on as undefined.
  infrastructure = {
    vfs,
    cache: new FileSystemCache(config.cache?.maxSize, config.cache?.maxEntries),
    operationQueue: new OperationQueue(config.concurrency?.maxConcurrent),
    vaultService,
    fai: new FileAccessInterface(vfs, eventBus),
    transactionManager: new TransactionManager(vfs, join(temporaryFolder, "app-transactions")),
    quotaTracker: new QuotaTracker(),
    fileWatcher: new FileWatcher(vfs, vaultService, eventBus, config.watcher ?? DEFAULT_WATCHER_CONFIG),
    watcherSupport: new ContentHasher(vfs),
    eventBus,
  };
  return infrastructure;
}

/**
 * Throws instead of building, as it has neither an event bus nor a vault database to build with.
 */
export function getFileSystemInfrastructure(): FileSystemInfrastructure {
  if (!infrastructure) throw new Error("The file system has not been initialized yet");
  return infrastructure;
}
