import {
  constants,
  createReadStream,
  createWriteStream,
  type ReadStream,
  type Stats,
  type WriteStream,
} from "node:fs";
import { mkdir, open, readdir, readFile, rename, rm, stat, unlink, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { copyFile } from "../../libs/copy-file.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { replaceContent } from "../atomic/replace-content.ts";

export type WorkerFileOperation = "read" | "write" | "delete";
export type ReadStreamOptions = Exclude<Parameters<typeof createReadStream>[1], string>;
export type WriteStreamOptions = Exclude<Parameters<typeof createWriteStream>[1], string>;

export interface MoveResult {
  /** Where the file lies now; empty when it could not be moved. */
  readonly normalizedOutputPath: string;
  readonly success: boolean;
}

/** The file operations of a worker thread. Each takes virtual and physical paths and tests the right to them. */
export abstract class WorkerFiles {
  abstract toPhysicalPath(path: string): string;

  /** Throws "Permission denied: <operation> on <path>". */
  abstract checkPermission(operation: WorkerFileOperation, path: string): void;

  protected abstract reportFailedMove(source: string, destination: string, error: unknown): void;

  #locate(operation: WorkerFileOperation, path: string): string {
    this.checkPermission(operation, path);
    return this.toPhysicalPath(path);
  }

  async exists(path: string): Promise<boolean> {
    return stat(this.#locate("read", path)).then(
      () => true,
      () => false,
    );
  }

  async stat(path: string): Promise<Stats> {
    return stat(this.#locate("read", path));
  }

  async getMetadata(path: string): Promise<Stats> {
    return this.stat(path);
  }

  async readFile(path: string): Promise<string> {
    return readFile(this.#locate("read", path), "utf8");
  }

  async readFileBuffer(path: string): Promise<Buffer> {
    return readFile(this.#locate("read", path));
  }

  async readFileToBuffer(path: string): Promise<Buffer> {
    return this.readFileBuffer(path);
  }

  /** The names of a folder's entries. */
  async readdir(path: string): Promise<string[]> {
    return readdir(this.#locate("read", path));
  }

  createReadStream(path: string, options?: ReadStreamOptions): ReadStream {
    return createReadStream(this.#locate("read", path), options);
  }

  /**
   * Reads a large file piece by piece, each while the one before it is being used. A piece holds until the next one is
   * asked for: they share their memory, since fresh memory would take longer to come by than the piece.
   */
  async *readPieces(path: string, pieceBytes: number): AsyncGenerator<Buffer> {
    await using file = await open(this.#locate("read", path));
    const readInto = (memory: Buffer) => file.read(memory, 0, pieceBytes);
    let spare: Buffer = Buffer.allocUnsafeSlow(pieceBytes);
    let next = readInto(Buffer.allocUnsafeSlow(pieceBytes));
    try {
      while (true) {
        const { bytesRead, buffer } = await next;
        if (bytesRead === 0) return;
        next = readInto(spare);
        yield buffer.subarray(0, bytesRead);
        spare = buffer;
      }
    } finally {
      // Whoever stops early doesn't need to know whether the next piece could be read.
      await next.catch(() => undefined);
    }
  }

  createWriteStream(path: string, options?: WriteStreamOptions): WriteStream {
    return createWriteStream(this.#locate("write", path), options);
  }

  /** Creates the file with its folders, or replaces its content in one step. */
  async writeFile(path: string, content: string | Uint8Array): Promise<void> {
    await this.#createOrReplace(this.#locate("write", path), (target, flag) =>
      writeFile(target, content, { flag }),
    );
  }

  async copyFile(source: string, destination: string): Promise<void> {
    const from = this.#locate("read", source);
    await this.#createOrReplace(this.#locate("write", destination), (target, flag) =>
      copyFile(from, target, constants.COPYFILE_FICLONE | (flag === "wx" ? constants.COPYFILE_EXCL : 0)),
    );
  }

  // Most files are new, and a new one has no content that could be lost: only replacing takes the slow way.
  async #createOrReplace(
    path: string,
    create: (path: string, flag: "wx" | "w") => Promise<void>,
  ): Promise<void> {
    await this.makeFolder(dirname(path));
    await create(path, "wx").catch((error) => {
      if (!hasErrorCode(error, "EEXIST")) throw error;
      return replaceContent(path, (target) => create(target, "w"));
    });
  }

  async mkdir(path: string): Promise<void> {
    await this.makeFolder(this.#locate("write", path));
  }

  /** With its parents, by its physical path. */
  protected async makeFolder(folder: string): Promise<void> {
    await mkdir(folder, { recursive: true });
  }

  async makeDirectory(path: string): Promise<void> {
    await this.mkdir(path);
  }

  /** Removes a folder with its contents. */
  async rmdir(path: string): Promise<void> {
    await rm(this.#locate("delete", path), { recursive: true, force: true });
  }

  async unlink(path: string): Promise<void> {
    await unlink(this.#locate("delete", path));
  }

  /** Into the destination if that is a folder, unless it is said to be the file's new name. */
  async moveFile(source: string, destination: string, isDestinationFilename = false): Promise<MoveResult> {
    this.checkPermission("read", source);
    const from = this.#locate("delete", source);
    const to = this.#locate("write", destination);
    const isFolder = !isDestinationFilename && (await isExistingFolder(to));
    const target = isFolder ? join(to, basename(from)) : to;
    try {
      await rename(from, target);
      return { normalizedOutputPath: target, success: true };
    } catch (error) {
      this.reportFailedMove(source, destination, error);
      return { normalizedOutputPath: "", success: false };
    }
  }
}

async function isExistingFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  );
}
