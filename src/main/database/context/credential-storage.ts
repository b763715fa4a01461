/*
 * Holds encrypted credentials in nested maps, first by context and then by key, beside one audit
 * log shared by all contexts. Reads and writes run inside a wrapper that logs the outcome and
 * rethrows failures, while removals and misses are logged directly. Records are replaced rather
 * than changed, and plain text exists only while a call is being served. Nothing here is written
 * to disk, so credentials end with the process.
 */
import { randomUUID } from "node:crypto";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";

/** Seals texts with a key that the operating system keeps. */
export interface TextEncryption {
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface CredentialMetadata {
  readonly contextId: string;
  readonly key: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly lastAccessedAt: number | null;
  readonly accessCount: number;
}

interface CredentialRecord extends CredentialMetadata {
  readonly encryptedValue: Uint8Array;
}

export interface CredentialAuditEntry {
  readonly id: string;
  readonly contextId: string;
  readonly credentialKey: string;
  readonly action: "get" | "set" | "remove";
  readonly timestamp: number;
  readonly success: boolean;
  readonly errorMessage?: string;
}

/** Credentials of execution contexts, in memory and only in encrypted form, with a log of every access. */
export class CredentialStorage {
  static readonly KEPT_AUDIT_ENTRIES = 10_000;

  /**
   * A function rather than a service, so that a storage can be created before encryption is
   * available.
   */
  readonly #encryption: () => TextEncryption;
  readonly #byContext = new Map<string, Map<string, CredentialRecord>>();
  #auditLog: CredentialAuditEntry[] = [];

  constructor(encryption: () => TextEncryption = boundEncryptionService) {
    this.#encryption = encryption;
  }

  get count(): number {
    return [...this.#byContext.values()].reduce((sum, records) => sum + records.size, 0);
  }

  getCredential(contextId: string, key: string): string | undefined {
    const record = this.#find(contextId, key);
    if (!record) {
      this.#audit(contextId, key, "get", "Credential not found");
      return undefined;
    }
    return this.#audited(contextId, key, "get", () => {
      // The access is counted before decryption, so a read whose decryption fails is counted as
      // well.
      this.#keep({ ...record, lastAccessedAt: Date.now(), accessCount: record.accessCount + 1 });
      return this.#encryption().decrypt(record.encryptedValue);
    });
  }

  setCredential(contextId: string, key: string, value: string): void {
    this.#audited(contextId, key, "set", () => {
      // Encryption comes first: if it throws, an earlier value under this key stays as it was.
      const encryptedValue = this.#encryption().encrypt(value);
      const now = Date.now();
      const fresh = { contextId, key, createdAt: now, lastAccessedAt: null, accessCount: 0 };
      // Later spreads win. An existing record overrides the fresh defaults, and the new value and
      // update time override both. A record created at 1000 and read once, then set again at 2000,
      // keeps createdAt 1000 and accessCount 1 and gets updatedAt 2000.
      this.#keep({ ...fresh, ...this.#find(contextId, key), encryptedValue, updatedAt: now });
    });
  }

  removeCredential(contextId: string, key: string): void {
    // Removing the last key leaves an empty inner map, which adds 0 to the count.
    const removed = this.#byContext.get(contextId)?.delete(key) ?? false;
    this.#audit(contextId, key, "remove", removed ? undefined : "Credential not found");
  }

  listCredentialKeys(contextId: string): string[] {
    return [...(this.#byContext.get(contextId)?.keys() ?? [])].sort();
  }

  /** The newest entries of one context, newest first. */
  getAuditLog(contextId: string, limit = 100): CredentialAuditEntry[] {
    // The filter returns a new array, so reversing it does not disturb the order of the log
    // itself.
    return this.#auditLog
      .filter((entry) => entry.contextId === contextId)
      .reverse()
      .slice(0, limit);
  }

  getCredentialMetadata(contextId: string, key: string): CredentialMetadata | undefined {
    const record = this.#find(contextId, key);
    if (!record) return undefined;
    // The encrypted value is taken out here, since the return type alone would not remove it from
    // the object.
    const { encryptedValue: _, ...metadata } = record;
    return metadata;
  }

  clearAll(): void {
    this.#byContext.clear();
    this.#auditLog = [];
  }

  #find(contextId: string, key: string): CredentialRecord | undefined {
    return this.#byContext.get(contextId)?.get(key);
  }

  #keep(record: CredentialRecord): void {
    const records = this.#byContext.get(record.contextId) ?? new Map<string, CredentialRecord>();
    this.#byContext.set(record.contextId, records.set(record.key, record));
  }

  #audited<Result>(contextId: string, key: string, action: "get" | "set", work: () => Result): Result {
    try {
      const result = work();
      this.#audit(contextId, key, action);
      return result;
    } catch (error) {
      // An error with an empty message, or a thrown value without one, is logged as unknown.
      this.#audit(contextId, key, action, (error as Error | undefined)?.message || "Unknown error");
      // Rethrown so that the caller learns of the failure, which the log only records.
      throw error;
    }
  }

  #audit(
    contextId: string,
    credentialKey: string,
    action: CredentialAuditEntry["action"],
    errorMessage?: string,
  ): void {
    this.#auditLog.push({
      id: randomUUID(),
      contextId,
      credentialKey,
      action,
      timestamp: Date.now(),
      success: errorMessage === undefined,
      ...(errorMessage !== undefined && { errorMessage }),
    });
    // Entries arrive one at a time, so dropping one is enough to hold the limit. The limit covers
    // all contexts together, so a busy context can push out the entries of a quiet one.
    if (this.#auditLog.length > CredentialStorage.KEPT_AUDIT_ENTRIES) this.#auditLog.shift();
  }
}

// Asked for at each use: contexts exist before the encryption service does.
function boundEncryptionService(): TextEncryption {
  const container = DIContainer.getInstance();
  // The lookup happens inside the audited work, so a missing service ends up in the log as a
  // failed access.
  if (!container.hasBinding(ServiceTokens.EncryptionService)) {
    throw new Error("No credential can be kept or read before the encryption service is available");
  }
  return container.resolve(ServiceTokens.EncryptionService);
}
