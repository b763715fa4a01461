/*
 * Names the set of objects that initializeFileSystem builds and getFileSystemInfrastructure hands
 * out. It holds types only, so importing it loads none of the classes.
 */
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { FileAccessInterface } from "../access/file-access-interface.ts";
import type { FileSystemCache } from "../cache/file-system-cache.ts";
import type { OperationQueue } from "../cache/operation-queue.ts";
import type { ContentHasher } from "../hashing/content-hasher.ts";
import type { QuotaTracker } from "../quota/quota-tracker.ts";
import type { VFS } from "../registry/vfs.ts";
import type { TransactionManager } from "../transactions/transaction-manager.ts";
import type { VaultService } from "../vaults/vault-service.ts";
import type { FileWatcher } from "../watcher/file-watcher.ts";

/** The shared objects of the file system. There is one of each in the process. */
export interface FileSystemInfrastructure {
  /**
   * The file access, transactions, watcher and hasher of this set are all built on this same
   * instance, so they see the same providers.
   */
  readonly vfs: VFS;
  readonly cache: FileSystemCache;
  readonly operationQueue: OperationQueue;
  readonly vaultService: VaultService;
  readonly fai: FileAccessInterface;
  readonly transactionManager: TransactionManager;
  readonly quotaTracker: QuotaTracker;
  readonly fileWatcher: FileWatcher;
  /**
   * Computes digests of files and watches nothing itself.
   */
  readonly watcherSupport: ContentHasher;
  /**
   * The bus that the first caller of initializeFileSystem passed in.
   */
  readonly eventBus: CentralEventBus;
}
