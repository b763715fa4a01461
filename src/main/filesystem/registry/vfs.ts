/*
 * Finds the adapter for a path and passes the call on. Each file operation goes through
 * `getAdapter`, which asks `resolveProvider` for the scheme and fails if none is registered for
 * it. The path reaches the adapter as it was given: `normalize` and `validate` are separate steps
 * that the operations do not take themselves. Providers must therefore be registered before the
 * first operation on their scheme.
 */
import type {
  FileContent,
  FileSink,
  FileSource,
  FileStat,
  MakeDirectoryOptions,
  OpenFolder,
  RemoveDirectoryOptions,
  StorageAdapter,
  TransactionReference,
} from "../adapters/storage-adapter.ts";
import { InvalidPathError } from "../paths/file-system-errors.ts";
import { getVirtualPathScheme, type VirtualPathScheme } from "../paths/path-parser.ts";
import { normalizeVirtualPath } from "./normalize-virtual-path.ts";
import { validateVirtualPath } from "./validate-virtual-path.ts";

/**
 * Hands file operations to the storage adapter of the path's scheme. It checks no rights or quotas and
 * publishes no events: only code that acts for the system itself calls it directly.
 */
export class VFS {
  /**
   * Keyed by any string, so that `getProvider` can be asked about a scheme that does not exist.
   */
  readonly #providers = new Map<string, StorageAdapter>();

  /**
   * A second adapter for the same scheme replaces the first.
   */
  registerProvider(scheme: VirtualPathScheme, adapter: StorageAdapter): void {
    this.#providers.set(scheme, adapter);
  }

  /**
   * Answers `undefined` for an unregistered scheme, where `getAdapter` throws.
   */
  getProvider(scheme: string): StorageAdapter | undefined {
    return this.#providers.get(scheme);
  }

  getAdapter(path: string): StorageAdapter {
    // The assertion holds because `resolveProvider` has just found an entry for the scheme it
    // returns.
    return this.#providers.get(this.resolveProvider(path))!;
  }

  /** The name under which events tell who served a path. */
  resolveProvider(path: string): VirtualPathScheme {
    // A malformed path or unknown scheme already throws here, before the providers are looked at.
    const scheme = getVirtualPathScheme(path);
    if (!this.#providers.has(scheme)) {
      throw new InvalidPathError(`No storage provider registered for scheme: ${scheme}`, path);
    }
    return scheme;
  }

  normalize(path: string): string {
    return normalizeVirtualPath(path);
  }

  /** Throws an `InvalidPathError` for a path that is malformed or climbs above its root. */
  validate(path: string): void {
    validateVirtualPath(path);
  }

  /**
   * Being `async`, this and the other operations turn an error from `getAdapter` into a rejection,
   * so callers have one way to handle failures.
   */
  async read(path: string): Promise<string> {
    return this.getAdapter(path).read(path);
  }

  /**
   * The transaction is handed on untouched; what it means for the write is up to the adapter.
   */
  async write(path: string, content: FileContent, transaction?: TransactionReference): Promise<void> {
    return this.getAdapter(path).write(path, content, transaction);
  }

  async locateSource(path: string): Promise<FileSource> {
    return this.getAdapter(path).locateSource(path);
  }

  async delete(path: string, transaction?: TransactionReference): Promise<void> {
    return this.getAdapter(path).delete(path, transaction);
  }

  async list(path: string): Promise<string[]> {
    return this.getAdapter(path).list(path);
  }

  async openFolder(path: string): Promise<OpenFolder> {
    return this.getAdapter(path).openFolder(path);
  }

  async exists(path: string): Promise<boolean> {
    return this.getAdapter(path).exists(path);
  }

  async stat(path: string): Promise<FileStat> {
    return this.getAdapter(path).stat(path);
  }

  async mkdir(path: string, options?: MakeDirectoryOptions): Promise<void> {
    return this.getAdapter(path).mkdir(path, options);
  }

  async rmdir(path: string, options?: RemoveDirectoryOptions): Promise<void> {
    return this.getAdapter(path).rmdir(path, options);
  }

  async append(path: string, content: string | Uint8Array): Promise<void> {
    return this.getAdapter(path).append(path, content);
  }

  /**
   * The promise settles once the adapter has supplied the stream. Errors during the later
   * iteration do not come through it.
   */
  async createReadStream(path: string): Promise<AsyncIterable<Uint8Array>> {
    return this.getAdapter(path).createReadStream(path);
  }

  async createWriteStream(path: string): Promise<FileSink> {
    return this.getAdapter(path).createWriteStream(path);
  }
}
