import { constants, createReadStream, type Stats } from "node:fs";
import {
  appendFile,
  chmod,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  unlink,
  writeFile,
} from "node:fs/promises";
import { dirname, join } from "node:path";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { copyFile } from "../../libs/copy-file.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { replaceContent } from "../atomic/replace-content.ts";
import { childPath } from "../paths/child-path.ts";
import { AlreadyExistsError, DirectoryNotEmptyError, NotFoundError } from "../paths/file-system-errors.ts";
import { FileStreamSink } from "./file-stream-sink.ts";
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
} from "./storage-adapter.ts";

/** "delete" and "stat" concern the entry itself, where the others follow it if it is a link. */
export type FileAccess = "read" | "write" | "delete" | "stat";

const STREAM_CHUNK_BYTES = 65_536;

// Finding out where a file leads takes as long as reading a small one. Where the system can refuse to open links, only
// they are looked into.
const NO_FOLLOW: number | undefined = constants.O_NOFOLLOW;

/** The file operations that every scheme has in common. A scheme adds where its files lie and what is closed. */
export abstract class LocalStorageAdapter implements StorageAdapter {
  protected readonly logger: NamedLogger;
  /** The rights of new folders, from which the system takes what the account gives nobody. */
  protected readonly folderMode: number = 0o777;
  readonly #name: string;

  constructor(name: string, logger: NamedLogger) {
    this.#name = name;
    this.logger = logger;
  }

  /** The physical path, refused when this access would reach beyond what the scheme opens. */
  protected abstract locate(path: string, access: FileAccess): Promise<string>;

  // Whoever asks for it will open the file, out of reach of any further test.
  getPhysicalPath(path: string): Promise<string> {
    return this.locate(path, "read");
  }

  /** What the log tells of a file that is read or streamed. */
  protected describe(virtualPath: string, physicalPath: string): Record<string, string> {
    return { virtualPath, physicalPath };
  }

  async read(path: string): Promise<string> {
    return (await this.readBytes(path, "reading file")).toString("utf8");
  }

  protected async readBytes(path: string, activity: string): Promise<Buffer> {
    const physicalPath = await this.locate(path, NO_FOLLOW ? "stat" : "read");
    this.logger.debug(`${this.#name} ${activity}`, this.describe(path, physicalPath));
    return readFile(physicalPath, { flag: constants.O_RDONLY | (NO_FOLLOW ?? 0) })
      .catch(async (error) => {
        if (!hasErrorCode(error, "ELOOP")) throw error;
        return readFile(await this.locate(path, "read"));
      })
      .catch(refuseMissing("File", path));
  }

  async write(path: string, content: FileContent, transaction?: TransactionReference): Promise<void> {
    const physicalPath = await this.locate(path, "write");
    this.logger.debug(`${this.#name} writing file`, {
      virtualPath: path,
      physicalPath,
      size: content.length,
      type: typeof content === "string" ? "text" : "binary",
      transaction: transaction?.id,
    });
    await mkdir(dirname(physicalPath), { recursive: true, mode: this.folderMode });
    await replaceContent(physicalPath, (target) => fill(target, content));
  }

  async locateSource(path: string): Promise<FileSource> {
    const physicalPath = await this.locate(path, "read");
    const { size } = await stat(physicalPath).catch(refuseMissing("File", path));
    return { physicalPath, length: size };
  }

  async delete(path: string, transaction?: TransactionReference): Promise<void> {
    const physicalPath = await this.locate(path, "delete");
    this.logger.debug(`${this.#name} deleting file`, {
      virtualPath: path,
      physicalPath,
      transaction: transaction?.id,
    });
    await unlink(physicalPath).catch(refuseMissing("File", path));
  }

  async list(path: string): Promise<string[]> {
    return readdir(await this.locate(path, "read")).catch(refuseMissing("Directory", path));
  }

  async openFolder(path: string): Promise<OpenFolder> {
    const physicalPath = await this.locate(path, "read");
    const names = await readdir(physicalPath).catch(refuseMissing("Directory", path));
    const statEntry = async (name: string) => {
      const entry = await lstat(join(physicalPath, name)).catch(refuseMissing("File", childPath(path, name)));
      return entry.isSymbolicLink() ? this.stat(childPath(path, name)) : toFileStat(entry);
    };
    return {
      location: await realpath(physicalPath),
      names,
      statAll: (entries) => Promise.all(entries.map(statEntry)),
    };
  }

  async exists(path: string): Promise<boolean> {
    return this.stat(path).then(
      () => true,
      () => false,
    );
  }

  async stat(path: string): Promise<FileStat> {
    const physicalPath = await this.locate(path, "stat");
    const entry = await lstat(physicalPath).catch(refuseMissing("File", path));
    const target =
      entry.isSymbolicLink() && (await this.#mayFollow(path))
        ? await stat(physicalPath).catch(refuseMissing("File", path))
        : entry;
    return toFileStat(target);
  }

  // A link that leads out is described as what it is, so that its folder can still be listed and the link removed.
  async #mayFollow(path: string): Promise<boolean> {
    return this.locate(path, "read").then(
      () => true,
      () => false,
    );
  }

  async createReadStream(path: string): Promise<AsyncIterable<Uint8Array>> {
    const physicalPath = await this.locate(path, "read");
    this.logger.debug(`${this.#name} creating read stream`, this.describe(path, physicalPath));
    const stream = createReadStream(physicalPath, { highWaterMark: STREAM_CHUNK_BYTES });
    // A failure to open is kept for whoever pulls first, however late that is.
    return stream.on("error", () => {});
  }

  async createWriteStream(path: string): Promise<FileSink> {
    const physicalPath = await this.locate(path, "write");
    this.logger.debug(`${this.#name} creating write stream`, this.describe(path, physicalPath));
    await mkdir(dirname(physicalPath), { recursive: true, mode: this.folderMode });
    const file = await open(physicalPath, "w");
    // Flushed before it is closed: the caller may go on to delete the only other copy.
    return new FileStreamSink(file.createWriteStream({ flush: true }), path, this.logger);
  }

  async mkdir(path: string, { recursive = false }: MakeDirectoryOptions = {}): Promise<void> {
    const physicalPath = await this.locate(path, "write");
    await mkdir(physicalPath, { recursive, mode: this.folderMode }).catch((error) => {
      if (recursive || !hasErrorCode(error, "EEXIST")) throw error;
      throw new AlreadyExistsError(`Directory already exists: ${path}`, path, { cause: error });
    });
  }

  async rmdir(path: string, options: RemoveDirectoryOptions = {}): Promise<void> {
    const { recursive = false, force = false, maxRetries = 0, retryDelay = 100 } = options;
    const physicalPath = await this.locate(path, "delete");
    await rm(physicalPath, { recursive, force, maxRetries, retryDelay }).catch((error) => {
      if (!hasErrorCode(error, "ENOTEMPTY")) return refuseMissing("Directory", path)(error);
      throw new DirectoryNotEmptyError(`Directory not empty: ${path}`, path, { cause: error });
    });
  }

  async append(path: string, content: string | Uint8Array): Promise<void> {
    const physicalPath = await this.locate(path, "write");
    await mkdir(dirname(physicalPath), { recursive: true, mode: this.folderMode });
    await appendFile(physicalPath, content);
  }
}

function toFileStat(stats: Stats): FileStat {
  return {
    size: stats.size,
    created: Math.round(stats.birthtimeMs),
    modified: Math.round(stats.mtimeMs),
    isDirectory: stats.isDirectory(),
    isFile: stats.isFile(),
  };
}

async function fill(target: string, content: FileContent): Promise<void> {
  if (typeof content === "string" || content instanceof Uint8Array) return writeFile(target, content);
  await copyFile(content.physicalPath, target, constants.COPYFILE_FICLONE);
  // The copy of a write-protected file must be writable to be flushed.
  const mode = (await stat(target)).mode & 0o777;
  if (!(mode & 0o200)) await chmod(target, mode | 0o200);
}

function refuseMissing(kind: "File" | "Directory", path: string): (error: unknown) => never {
  return (error) => {
    if (!hasErrorCode(error, "ENOENT")) throw error;
    throw new NotFoundError(`${kind} not found: ${path}`, path, { cause: error });
  };
}
