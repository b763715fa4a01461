/** What a path is, its links followed. Times are in milliseconds since 1970. */
export interface FileStat {
  readonly size: number;
  readonly created: number;
  readonly modified: number;
  readonly isDirectory: boolean;
  readonly isFile: boolean;
}

/** Bytes that are read only while they are written, so that there may be more of them than fit in memory. */
export interface StreamedContent extends AsyncIterable<Uint8Array> {
  readonly length: number;
}

export type FileContent = string | Uint8Array | StreamedContent;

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
  delete(path: string, transaction?: TransactionReference): Promise<void>;
  /** The names of a folder's entries. */
  list(path: string): Promise<string[]>;
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<FileStat>;
  createReadStream(path: string): Promise<AsyncIterable<Uint8Array>>;
  createWriteStream(path: string): Promise<FileSink>;
  mkdir(path: string, options?: MakeDirectoryOptions): Promise<void>;
  rmdir(path: string, options?: RemoveDirectoryOptions): Promise<void>;
  append(path: string, content: string | Uint8Array): Promise<void>;
  getPhysicalPath(path: string): Promise<string>;
}
