import type { FileStat } from "../adapters/storage-adapter.ts";

export type CachedContent = string | Uint8Array;

interface ContentEntry {
  readonly content: CachedContent;
  readonly size: number;
  lastAccess: number;
}

const MAX_CONTENT_BYTES = 1024 ** 2;

/** Keeps small files and what is known of files in memory. Whoever fills it also invalidates what has changed. */
export class FileSystemCache {
  readonly #maxSize: number;
  readonly #maxItems: number;
  readonly #metadataTtlMs: number;
  readonly #contents = new Map<string, ContentEntry>();
  readonly #metadata = new Map<string, { readonly stat: FileStat; readonly cachedAt: number }>();
  #currentSize = 0;

  /** Sizes are in bytes. Without `maxItems`, only they bound the contents. */
  constructor(maxSize = 20 * 1024 ** 2, maxItems = 0, metadataTTL = 300_000) {
    this.#maxSize = maxSize;
    this.#maxItems = maxItems || Number.POSITIVE_INFINITY;
    this.#metadataTtlMs = metadataTTL;
  }

  get(path: string): CachedContent | undefined {
    const entry = this.#contents.get(path);
    if (!entry) return undefined;
    entry.lastAccess = Date.now();
    return entry.content;
  }

  set(path: string, content: CachedContent): void {
    // An older version must not stay behind, even if the new one is not kept.
    this.#dropContent(path);
    const size = Buffer.byteLength(content);
    if (size > MAX_CONTENT_BYTES) return;
    while (this.#currentSize + size > this.#maxSize) {
      if (!this.evictLRU()) return;
    }
    if (this.#contents.size >= this.#maxItems) this.evictLRU();
    this.#contents.set(path, { content, size, lastAccess: Date.now() });
    this.#currentSize += size;
  }

  invalidate(path: string): void {
    this.#drop(path);
  }

  invalidatePattern(pattern: RegExp): void {
    // Unlike `test`, `search` finds the same again when the pattern has the "g" flag.
    this.#dropWhere((path) => path.search(pattern) >= 0);
  }

  /** Returns how many contents were dropped. */
  invalidateBatch(paths: readonly string[]): number {
    return paths.filter((path) => this.#drop(path)).length;
  }

  /** Returns how many contents were dropped. A folder's prefix ends with a slash, or its namesakes go too. */
  invalidatePrefix(prefix: string): number {
    return this.#dropWhere((path) => path.startsWith(prefix));
  }

  clear(): void {
    this.#contents.clear();
    this.#metadata.clear();
    this.#currentSize = 0;
  }

  /** Returns whether there was anything to evict. */
  evictLRU(): boolean {
    let oldest: string | undefined;
    let oldestAccess = Number.POSITIVE_INFINITY;
    for (const [path, { lastAccess }] of this.#contents) {
      if (lastAccess >= oldestAccess) continue;
      oldest = path;
      oldestAccess = lastAccess;
    }
    return oldest !== undefined && this.#drop(oldest);
  }

  getMetadata(path: string): FileStat | undefined {
    const entry = this.#metadata.get(path);
    if (!entry) return undefined;
    if (!this.#isExpired(entry)) return entry.stat;
    this.#metadata.delete(path);
    return undefined;
  }

  setMetadata(path: string, stat: FileStat): void {
    this.#metadata.set(path, { stat, cachedAt: Date.now() });
  }

  /** Returns how many entries were dropped. */
  pruneExpiredMetadata(): number {
    const expired = [...this.#metadata].filter(([, entry]) => this.#isExpired(entry));
    for (const [path] of expired) this.#metadata.delete(path);
    return expired.length;
  }

  getStats() {
    return {
      contentEntries: this.#contents.size,
      metadataEntries: this.#metadata.size,
      currentSize: this.#currentSize,
      maxSize: this.#maxSize,
      utilizationPercent: (this.#currentSize / this.#maxSize) * 100,
    };
  }

  /** In percent. */
  calculateHitRate(hits: number, misses: number): number {
    return hits + misses === 0 ? 0 : (hits / (hits + misses)) * 100;
  }

  #isExpired({ cachedAt }: { readonly cachedAt: number }): boolean {
    return Date.now() - cachedAt > this.#metadataTtlMs;
  }

  #dropWhere(matches: (path: string) => boolean): number {
    const paths = new Set([...this.#contents.keys(), ...this.#metadata.keys()]);
    return this.invalidateBatch([...paths].filter(matches));
  }

  /** Returns whether a content was dropped. */
  #drop(path: string): boolean {
    this.#metadata.delete(path);
    return this.#dropContent(path);
  }

  #dropContent(path: string): boolean {
    this.#currentSize -= this.#contents.get(path)?.size ?? 0;
    return this.#contents.delete(path);
  }
}
