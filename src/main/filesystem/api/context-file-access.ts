/*
 * Checks the file operations of one execution context against its permissions and quotas, and
 * publishes them on the event bus. A subclass passes a raw path to permit() and works on with the
 * normalised path it returns; checkQuota() stands apart because it needs a number of bytes.
 * Nothing is counted here: limits come from the context and usage from the shared tracker, both
 * looked up anew at each check.
 */
import { type BusEvent, createBusEvent } from "../../core/event-bus/bus-event.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { isPathPermitted } from "../../database/context/is-path-permitted.ts";
import type { FileAccessInterface } from "../access/file-access-interface.ts";
import type { TransactionReference } from "../adapters/storage-adapter.ts";
import type { FileSystemCache } from "../cache/file-system-cache.ts";
import { PermissionError, QuotaExceededError } from "../paths/file-system-errors.ts";
import type { QuotaTracker } from "../quota/quota-tracker.ts";
import type { VFS } from "../registry/vfs.ts";

/** The shared objects of the file system that every `FileSystemAPI` works with. */
export interface FileSystemServices {
  readonly vfs: VFS;
  /**
   * Narrowed to `get`, so code working through this type can look entries up but not change the
   * cache.
   */
  readonly cache: Pick<FileSystemCache, "get">;
  readonly fai: FileAccessInterface;
  /**
   * What begin() returns is handed to either commit() or rollback(), and fits the `transaction`
   * parameter of the storage adapters' write and delete.
   */
  readonly transactionManager: {
    begin(): Promise<TransactionReference>;
    commit(transaction: TransactionReference): Promise<void>;
    rollback(transaction: TransactionReference): Promise<void>;
  };
  readonly quotaTracker: QuotaTracker;
  readonly fileWatcher: { watch(path: string): Promise<void> };
  readonly eventBus: { publish(event: BusEvent): void };
}

export type FileOperation = "read" | "write" | "delete";

/**
 * Names the permission list of the context that decides on each operation.
 */
const PERMISSION_LISTS = { read: "readable", write: "writable", delete: "deletable" } as const;

/** Holds every file operation of an actor to that actor's rights and quotas, and tells the bus of it. */
export abstract class ContextFileAccess {
  protected readonly ctx: ExecutionContext;
  protected readonly infrastructure: FileSystemServices;
  protected readonly logger = OTelLoggerFactory.getLogger("kestrune.api.filesystem");

  constructor(ctx: ExecutionContext, infrastructure: FileSystemServices) {
    this.ctx = ctx;
    this.infrastructure = infrastructure;
  }

  /** Normalises a path and makes sure that the actor may do this with it. */
  protected permit(operation: FileOperation, path: string): string {
    const normalized = this.normalizePath(path);
    this.checkPermission(operation, normalized);
    return normalized;
  }

  // Validated first: normalising would turn a path that climbs out of its root into a legal one.
  protected normalizePath(path: string): string {
    this.infrastructure.vfs.validate(path);
    return this.infrastructure.vfs.normalize(path);
  }

  /**
   * Expects a path that is already normalised, and throws unless the operation's list permits it.
   */
  protected checkPermission(operation: FileOperation, path: string): void {
    const { permissions } = this.ctx.capabilities.filesystem;
    if (isPathPermitted(path, permissions[PERMISSION_LISTS[operation]])) return;
    throw new PermissionError(`No permission to ${operation}: ${path}`, path);
  }

  /**
   * Only checks and records nothing. The first limit broken decides the error: file size, then
   * total, then operations.
   */
  protected checkQuota(bytes: number): void {
    const { maxFileSize, maxTotalSize, maxOperationsPerMinute } = this.ctx.capabilities.filesystem.quotas;
    const usage = this.infrastructure.quotaTracker.getUsage(this.ctx.id);
    const total = usage.totalBytes + bytes;
    if (bytes > maxFileSize) {
      throw new QuotaExceededError(`File size ${bytes} bytes exceeds limit of ${maxFileSize} bytes`);
    }
    // Reaching the limit exactly is allowed: with 90 of 100 bytes used, 10 more pass and 11 fail.
    if (total > maxTotalSize) {
      throw new QuotaExceededError(
        `Total storage ${total} bytes would exceed limit of ${maxTotalSize} bytes`,
      );
    }
    // The count holds earlier operations only, so equality already refuses: with a limit of 60,
    // the 60th passes at a count of 59 and the next one fails.
    if (usage.opsLastMinute >= maxOperationsPerMinute) {
      throw new QuotaExceededError(
        `Operations per minute ${usage.opsLastMinute} exceeds limit of ${maxOperationsPerMinute}`,
      );
    }
  }

  /** A text `eventPath` among the details is told instead of the path. */
  protected trackOperation(operation: string, path: string, details: Record<string, unknown> = {}): void {
    // Taken out so that it isn't published a second time under its own name. The other details are
    // spread last, so one called `path` or `operation` would replace the field set here.
    const { eventPath, ...told } = details;
    const { id: contextId, type: contextType } = this.ctx;
    this.infrastructure.eventBus.publish(
      createBusEvent({
        type: SSEventType.SYSTEM_ACTION,
        category: "FILESYSTEM",
        severity: "info",
        correlationId: contextId,
        data: {
          operation,
          path: typeof eventPath === "string" ? eventPath : path,
          contextId,
          contextType,
          ...told,
        },
      }),
    );
  }
}
