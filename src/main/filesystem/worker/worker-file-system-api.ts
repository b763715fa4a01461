/*
 * Gives worker code file access by virtual path, limited by an actor's permissions and its maximum
 * file size. Paths and rights are left to a WorkerPathResolver built from the execution state.
 * Writing and copying first check the right to write, then the size, and only then call the
 * inherited method, so a refused call does not reach it.
 */
import type { ExecutionContextState } from "../../database/context/execution-context-state.ts";
import { toSystemPath } from "./system-path.ts";
import { type WorkerFileOperation, WorkerFiles } from "./worker-files.ts";
import { WorkerPathResolver } from "./worker-path-resolver.ts";

/** The files of one actor in a worker thread: all its vaults, within its rights and its largest file size. */
export class WorkerFileSystemAPI extends WorkerFiles {
  readonly #resolver: WorkerPathResolver;
  readonly #maxFileSize: number;

  constructor(state: ExecutionContextState) {
    super();
    this.#resolver = new WorkerPathResolver(state);
    this.#maxFileSize = state.capabilities.filesystem.quotas.maxFileSize;
  }

  toPhysicalPath(path: string): string {
    return this.#resolver.resolve(path);
  }

  toSystemPath(physicalPath: string): string {
    return toSystemPath(physicalPath);
  }

  checkPermission(operation: WorkerFileOperation, path: string): void {
    this.#resolver.checkPermission(operation, path);
  }

  override async writeFile(path: string, content: string | Uint8Array): Promise<void> {
    this.checkPermission("write", path);
    // Counts the UTF-8 bytes of a string, not its characters. A size equal to the maximum is still
    // allowed.
    const size = Buffer.byteLength(content);
    if (size > this.#maxFileSize) {
      const excess = `${size} bytes exceeds maximum ${this.#maxFileSize} bytes`;
      throw new Error(`File size quota exceeded: ${excess} for ${path}`);
    }
    await super.writeFile(path, content);
  }

  override async copyFile(source: string, destination: string): Promise<void> {
    this.checkPermission("write", destination);
    // The size is read before copying, so a file that is too large is refused before its content
    // is copied.
    const { size } = await this.stat(source);
    if (size > this.#maxFileSize) {
      const excess = `Cannot copy ${size} byte file, maximum ${this.#maxFileSize} bytes allowed`;
      throw new Error(`File size quota exceeded: ${excess}`);
    }
    await super.copyFile(source, destination);
  }

  /** Copies a file that the user chose from anywhere on the machine. */
  async copyFileFromUserPath(absoluteSource: string, destination: string): Promise<void> {
    // Goes through the override above, so the right to write and the size limit hold for these
    // files too.
    await this.copyFile(toSystemPath(absoluteSource), destination);
  }

  async ensureDirectory(path: string): Promise<void> {
    await this.mkdir(path);
  }

  protected reportFailedMove(source: string, destination: string, error: unknown): void {
    console.error(`Could not move file from ${source} to ${destination}:`, error);
  }
}
