/*
 * Passes file operations on to the VFS and publishes an event about each. Most methods describe
 * their event in a Report and hand it to #report together with the call, which times the call,
 * publishes the outcome and then returns the result or rethrows the error. Streams are announced
 * by a single event before they are opened. An opened folder gets a statAll of its own, so that
 * later looks at its entries are announced too. The provider is used for the events alone; the VFS
 * goes by the path.
 */
import { type BusEvent, createBusEvent } from "../../core/event-bus/bus-event.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import type {
  FileContent,
  FileSink,
  FileSource,
  FileStat,
  MakeDirectoryOptions,
  OpenFolder,
  RemoveDirectoryOptions,
  TransactionReference,
} from "../adapters/storage-adapter.ts";
import { childPath } from "../paths/child-path.ts";
import { FileSystemError } from "../paths/file-system-errors.ts";
import { formatEventError } from "../paths/format-event-error.ts";
import type { VFS } from "../registry/vfs.ts";

export interface PublishedRemovalOptions extends RemoveDirectoryOptions {
  /** Stands in the event instead of the removed path. */
  readonly eventPath?: string;
  /** Keeps the error's message, which may name a physical path, out of the event. */
  readonly redactError?: boolean;
}

type Details = Record<string, unknown>;

/**
 * Splits what is told by when it is known: details appear on success and failure alike, the
 * outcome of describe on success only.
 */
interface Report<Result> {
  readonly type: string;
  readonly provider: string;
  readonly path: string;
  /** What is known before the operation and told in any case. */
  readonly details?: Details;
  /** What only a result tells. */
  readonly describe?: (result: Result) => Details;
  readonly redactError?: boolean;
}

/** Tells the bus of every file operation: what was done, where, how long it took and whether it worked. */
export class FileAccessInterface {
  readonly #vfs: VFS;
  readonly #eventBus: { publish(event: BusEvent): void };

  constructor(vfs: VFS, eventBus: { publish(event: BusEvent): void }) {
    this.#vfs = vfs;
    this.#eventBus = eventBus;
  }

  read(provider: string, path: string): Promise<string> {
    // Counts UTF-16 units and not bytes: "ab€" is told as 3.
    return this.#report(
      { type: SSEventType.FILESYSTEM_READ, provider, path, describe: (text) => ({ size: text.length }) },
      () => this.#vfs.read(path),
    );
  }

  /** Announced as the read that it stands for. */
  locateSource(provider: string, path: string): Promise<FileSource> {
    // The size is the length that the source states. The content isn't read here, so the duration
    // covers the locating alone.
    return this.#report(
      { type: SSEventType.FILESYSTEM_READ, provider, path, describe: ({ length }) => ({ size: length }) },
      () => this.#vfs.locateSource(path),
    );
  }

  write(
    provider: string,
    path: string,
    content: FileContent,
    transaction?: TransactionReference,
  ): Promise<void> {
    // Taken before the operation, so that a failed write tells its size too. A string counts
    // UTF-16 units and a buffer bytes: "ab€" gives 3 as text and 5 as a UTF-8 buffer. Without a
    // transaction the key is left out.
    const details = { size: content.length, ...(transaction && { transaction: transaction.id }) };
    return this.#report({ type: SSEventType.FILESYSTEM_WRITE, provider, path, details }, () =>
      this.#vfs.write(path, content, transaction),
    );
  }

  delete(provider: string, path: string, transaction?: TransactionReference): Promise<void> {
    // Stays undefined without a transaction, which adds nothing when #report spreads it.
    const details = transaction && { transaction: transaction.id };
    return this.#report({ type: SSEventType.FILESYSTEM_DELETE, provider, path, details }, () =>
      this.#vfs.delete(path, transaction),
    );
  }

  list(provider: string, path: string): Promise<string[]> {
    return this.#report(
      { type: SSEventType.FILESYSTEM_LIST, provider, path, describe: (names) => ({ count: names.length }) },
      () => this.#vfs.list(path),
    );
  }

  /** Announced as a listing and one look at each entry that is asked about. */
  async openFolder(provider: string, path: string): Promise<OpenFolder> {
    const folder = await this.#report(
      {
        type: SSEventType.FILESYSTEM_LIST,
        provider,
        path,
        describe: ({ names }) => ({ count: names.length }),
      },
      () => this.#vfs.openFolder(path),
    );
    // The wrapper is handed the folder as the VFS gave it, so it calls that statAll and not
    // itself.
    return { ...folder, statAll: (names) => this.#statAll(provider, path, folder, names) };
  }

  exists(provider: string, path: string): Promise<boolean> {
    // An answer of false is a success with exists: false. Only a rejected call is announced as a
    // failure.
    return this.#report(
      { type: SSEventType.FILESYSTEM_EXISTS, provider, path, describe: (exists) => ({ exists }) },
      () => this.#vfs.exists(path),
    );
  }

  stat(provider: string, path: string): Promise<FileStat> {
    return this.#report({ type: SSEventType.FILESYSTEM_STAT, provider, path, describe: describeStat }, () =>
      this.#vfs.stat(path),
    );
  }

  mkdir(provider: string, path: string, options?: MakeDirectoryOptions): Promise<void> {
    // Tells false where the option was left out, so the event has the key in either case.
    const details = { recursive: options?.recursive ?? false };
    return this.#report({ type: SSEventType.FILESYSTEM_MKDIR, provider, path, details }, () =>
      this.#vfs.mkdir(path, options),
    );
  }

  rmdir(provider: string, path: string, options: PublishedRemovalOptions = {}): Promise<void> {
    // eventPath reaches the event only, while the VFS is given the real path. Without it the real
    // path is told.
    const { recursive = false, eventPath = path, redactError } = options;
    return this.#report(
      { type: SSEventType.FILESYSTEM_RMDIR, provider, path: eventPath, details: { recursive }, redactError },
      () => this.#vfs.rmdir(path, options),
    );
  }

  append(provider: string, path: string, content: string | Uint8Array): Promise<void> {
    const details = { size: content.length };
    return this.#report({ type: SSEventType.FILESYSTEM_APPEND, provider, path, details }, () =>
      this.#vfs.append(path, content),
    );
  }

  async createReadStream(provider: string, path: string): Promise<AsyncIterable<Uint8Array>> {
    // Carries neither duration nor success. When the opening fails, the caller gets the error and
    // no second event follows.
    this.#publish(SSEventType.FILESYSTEM_STREAM_READ, { provider, path, type: "start" });
    return this.#vfs.createReadStream(path);
  }

  async createWriteStream(provider: string, path: string): Promise<FileSink> {
    // Announced like a read stream, at its start only; what is written to the sink later is not
    // reported here.
    this.#publish(SSEventType.FILESYSTEM_STREAM_WRITE, { provider, path, type: "start" });
    return this.#vfs.createWriteStream(path);
  }

  async #statAll(
    provider: string,
    path: string,
    folder: OpenFolder,
    names: readonly string[],
  ): Promise<FileStat[]> {
    // One start for all names: they are looked at in one call, so each event tells the time since
    // that call began, not the time of its own entry.
    const startedAt = performance.now();
    const publishEnd = (entryPath: string, outcome: Details) => {
      const duration = performance.now() - startedAt;
      this.#publish(SSEventType.FILESYSTEM_STAT, { provider, path: entryPath, duration, ...outcome });
    };
    try {
      const stats = await folder.statAll(names);
      // Relies on the stats coming back in the order of the names, as the index alone links the
      // two.
      for (const [index, stat] of stats.entries()) {
        publishEnd(childPath(path, names[index]!), { ...describeStat(stat), success: true });
      }
      return stats;
    } catch (error) {
      // One failure ends the whole call, so one event is published, for the path that the error
      // names or else for the folder. Entries that could have been described get none.
      const failed = error instanceof FileSystemError ? error.path : undefined;
      publishEnd(failed ?? path, { success: false, error: formatEventError(error, false) });
      throw error;
    }
  }

  async #report<Result>(
    { type, provider, path, details, describe, redactError = false }: Report<Result>,
    operate: () => Promise<Result>,
  ): Promise<Result> {
    // Started before operate is called, so the work it does before its first wait is counted too.
    const startedAt = performance.now();
    const publishEnd = (outcome: Details) => {
      const duration = performance.now() - startedAt;
      // The outcome is spread last, so its keys win over details of the same name.
      this.#publish(type, { provider, path, ...details, duration, ...outcome });
    };
    try {
      const result = await operate();
      publishEnd({ ...describe?.(result), success: true });
      return result;
    } catch (error) {
      publishEnd({ success: false, error: formatEventError(error, redactError) });
      // Rethrown as it came, so that callers can still tell errors apart by class. Redaction
      // changes the event's text alone.
      throw error;
    }
  }

  #publish(type: string, data: Details): void {
    // Compares with false itself: the start of a stream has no success at all and must count as
    // "info".
    const severity = data.success === false ? "error" : "info";
    this.#eventBus.publish(createBusEvent({ type, category: "FILESYSTEM", severity, data }));
  }
}

/**
 * Leaves the dates out of the event.
 */
function describeStat({ size, isFile, isDirectory }: FileStat): Details {
  return { size, isFile, isDirectory };
}
