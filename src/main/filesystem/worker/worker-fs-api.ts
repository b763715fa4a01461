import { stat } from "node:fs/promises";
import { basename, extname, join, posix } from "node:path";
import { globToRegex } from "../../libs/glob-to-regex.ts";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import { isInside } from "../guards/is-inside.ts";
import { makeFolderWithin } from "../guards/make-folder-within.ts";
import { dirnameVirtualPath, joinVirtualPath } from "../paths/virtual-path-parts.ts";
import {
  buildDirectoryStructure,
  type FileTree,
  type FileTreeEntry,
  type FileTreeFolder,
} from "./file-tree.ts";
import { joinBelow } from "./join-below.ts";
import { liesWithinLocations, locateFolders } from "./lies-within.ts";
import { type FileListOptions, type ListedFile, listFiles } from "./list-files.ts";
import { fromSystemPath, toPlatformSeparators, toSystemPath } from "./system-path.ts";
import type { WorkerExecutionContext } from "./worker-execution-context.ts";
import { type WorkerFileOperation, WorkerFiles } from "./worker-files.ts";

const STATS_AT_ONCE = 64;

const EVERY_FILE: FileListOptions = {
  recursive: true,
  includePatterns: ["**/*"],
  excludePatterns: ["node_modules/**", ".git/**", ".DS_Store", "Thumbs.db"],
};

export interface WorkerFsApiOptions {
  readonly executionContext: WorkerExecutionContext;
  /** Tells on the console what was skipped and why. */
  readonly debug?: boolean;
}

/** The files that an import, export or maintenance task may touch: one vault and the folders granted to it. */
export class WorkerFsApi extends WorkerFiles {
  readonly #context: WorkerExecutionContext;
  readonly #debug: boolean;
  // Located once: a task asks about every file that it reads.
  #locations: { readonly readable: readonly string[]; readonly writable: readonly string[] } | undefined;

  constructor({ executionContext, debug = false }: WorkerFsApiOptions) {
    super();
    this.#context = executionContext;
    this.#debug = debug;
  }

  resolveVirtualPath(path: string): string {
    const slashed = path.replaceAll("\\", "/");
    const vault = /^vault:\/\/([^/]*)(.*)$/s.exec(slashed);
    if (vault) return this.#resolveInVault(vault[1]!, vault[2]!, path);
    if (path.startsWith("system://")) return fromSystemPath(path);
    if (path.startsWith("app://")) throw new Error("app:// paths not yet supported in Import V2");
    return toPlatformSeparators(path);
  }

  #resolveInVault(vaultId: string, relativePath: string, path: string): string {
    const { vaultId: ownVaultId, vaultPath } = this.#context;
    if (vaultId !== ownVaultId) throw new Error(`Vault not found: ${vaultId}`);
    return joinBelow(vaultPath, relativePath, path);
  }

  toPhysicalPath(path: string): string {
    return this.resolveVirtualPath(path);
  }

  /** The "system://" form of a virtual or physical path. */
  toSystemPath(path: string): string {
    return toSystemPath(this.resolveVirtualPath(path));
  }

  checkPermission(operation: WorkerFileOperation, path: string): void {
    const physicalPath = this.resolveVirtualPath(path);
    const { readablePaths, writablePaths } = this.#context;
    this.#locations ??= { readable: locateFolders(readablePaths), writable: locateFolders(writablePaths) };
    const { readable, writable } = this.#locations;
    if (!liesWithinLocations(physicalPath, operation === "read" ? readable : writable, operation)) {
      throw new Error(`Permission denied: ${operation} on ${physicalPath}`);
    }
  }

  validateReadable(path: string): void {
    this.checkPermission("read", path);
  }

  validateWritable(path: string): void {
    this.checkPermission("write", path);
  }

  protected override async makeFolder(folder: string): Promise<void> {
    const { vaultPath } = this.#context;
    await (isInside(vaultPath, folder) ? makeFolderWithin(vaultPath, folder) : super.makeFolder(folder));
  }

  getTempDir(): string {
    return this.#context.tempDir;
  }

  dirname(path: string): string {
    return dirnameVirtualPath(path);
  }

  basename(path: string): string {
    return /^[a-z]+:\/\//.test(path) ? posix.basename(path) : basename(path);
  }

  join(base: string, ...segments: readonly string[]): string {
    return joinVirtualPath(base, ...segments);
  }

  globToRegex(pattern: string): RegExp {
    return globToRegex(pattern);
  }

  buildDirectoryStructure(rootPath: string, files: readonly FileTreeEntry[]): FileTreeFolder {
    return buildDirectoryStructure(rootPath, files);
  }

  /** All files below a folder that match the patterns. */
  async resolveFileTree(path: string, options: Partial<FileListOptions> = {}): Promise<FileTree> {
    this.checkPermission("read", path);
    const rootPath = this.resolveVirtualPath(path);
    const { recursive, includePatterns, excludePatterns } = options;
    const listed = await listFiles(rootPath, {
      recursive: recursive ?? EVERY_FILE.recursive,
      includePatterns: includePatterns ?? EVERY_FILE.includePatterns,
      excludePatterns: excludePatterns ?? EVERY_FILE.excludePatterns,
    });
    const entries = await mapConcurrently(listed, STATS_AT_ONCE, (file) => this.#describe(rootPath, file));
    const files = entries.filter((entry) => entry !== undefined);
    return {
      rootPath,
      files,
      totalFiles: files.length,
      totalSize: files.reduce((total, file) => total + file.size, 0),
      structure: buildDirectoryStructure(rootPath, files),
    };
  }

  async #describe(
    rootPath: string,
    { relativePath, isLink }: ListedFile,
  ): Promise<FileTreeEntry | undefined> {
    const absolutePath = join(rootPath, relativePath);
    try {
      if (isLink) this.checkPermission("read", absolutePath);
      const stats = await stat(absolutePath);
      if (!stats.isFile()) return undefined;
      const name = basename(absolutePath);
      const extension = extname(name).slice(1);
      return { absolutePath, relativePath, name, extension, size: stats.size, mtime: stats.mtime.getTime() };
    } catch (error) {
      if (this.#debug) console.warn(`[WorkerFsApi] Could not stat: ${absolutePath}`, error);
      return undefined;
    }
  }

  protected reportFailedMove(source: string, destination: string, error: unknown): void {
    if (this.#debug) console.error(`[WorkerFsApi] moveFile failed: ${source} → ${destination}`, error);
  }
}
