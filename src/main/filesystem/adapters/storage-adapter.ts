/** What a path is, its links followed. Times are in milliseconds since 1970. */
export interface FileStat {
  readonly size: number;
  readonly created: number;
  readonly modified: number;
  readonly isDirectory: boolean;
  readonly isFile: boolean;
}

/** A file whose content is to be copied, however large it is. */
export interface FileSource {
  readonly physicalPath: string;
  readonly length: number;
}

export type FileContent = string | Uint8Array | FileSource;

/** An open folder, whose entries are looked at without finding the folder anew for each. */
export interface OpenFolder {
  /** Where it really lies, whatever links lead there. */
  readonly location: string;
  readonly names: readonly string[];
  /** Looks at entries together, which takes much less time than one by one. */
  statAll(names: readonly string[]): Promise<FileStat[]>;
}

export interface MakeDirectoryOptions {
  readonly recursive?: boolean;
}

export interface RemoveDirectoryOptions {
  readonly recursive?: boolean;
  readonly force?: boolean;
  readonly maxRetries?: number;
  /** In milliseconds; each further wait is longer by as much. */
  readonly retryDelay?: number;
}

export interface FileSink {
  write(chunk: Uint8Array): Promise<void>;
  close(): Promise<void>;
  abort(reason: string): Promise<void>;
}

/** The transaction in whose course a file changes. */
export interface TransactionReference {
  readonly id: string;
}

/** Serves the virtual paths of one scheme from the local disk. It knows no rights, quotas or events. */
export interface StorageAdapter {
  read(path: string): Promise<string>;
  write(path: string, content: FileContent, transaction?: TransactionReference): Promise<void>;
  /** Gives what `write` takes to copy this file. */
  locateSource(path: string): Promise<FileSource>;
  delete(path: string, transaction?: TransactionReference): Promise<void>;
  /** The names of a folder's entries. */
  list(path: string): Promise<string[]>;
  openFolder(path: string): Promise<OpenFolder>;
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<FileStat>;
  createReadStream(path: string): Promise<AsyncIterable<Uint8Array>>;
  createWriteStream(path: string): Promise<FileSink>;
  mkdir(path: string, options?: MakeDirectoryOptions): Promise<void>;
  rmdir(path: string, options?: RemoveDirectoryOptions): Promise<void>;
  append(path: string, content: string | Uint8Array): Promise<void>;
  getPhysicalPath(path: string): Promise<string>;
}
