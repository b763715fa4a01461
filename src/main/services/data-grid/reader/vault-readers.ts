import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { VaultQueryAnswer, VaultQueryName, VaultQueryRequest } from "./vault-queries.ts";
import { VaultReader } from "./vault-reader.ts";

export interface ReadOptions {
  /** What shows the answer. A newer request for the same view replaces one that still waits. */
  readonly view?: string | undefined;
  /** Ends the request with the code "SUPERSEDED" when nobody waits for it any more. */
  readonly signal?: AbortSignal | undefined;
}

/**
 * Answers queries on vaults in threads, one for each vault. The callers have checked who asks. The vault is named by
 * the path of its database.
 */
export class VaultReaders {
  readonly #readers = new Map<string, VaultReader>();
  #isShutDown = false;

  /** Fails with the code "SUPERSEDED" when a newer request for the view comes before this one's turn. */
  async read<Name extends VaultQueryName>(
    databasePath: string,
    name: Name,
    request: VaultQueryRequest<Name>,
    options: ReadOptions = {},
  ): Promise<VaultQueryAnswer<Name>> {
    const task = { databasePath, name, request, isEncoded: false };
    return (await this.#readerOf(databasePath).read(task, options)) as VaultQueryAnswer<Name>;
  }

  /** As `read`, for large answers to the window: this thread passes them on without a look. */
  async readEncoded<Name extends VaultQueryName>(
    databasePath: string,
    name: Name,
    request: VaultQueryRequest<Name>,
    options: ReadOptions = {},
  ): Promise<EncodedAnswer> {
    const task = { databasePath, name, request, isEncoded: true };
    return new EncodedAnswer((await this.#readerOf(databasePath).read(task, options)) as Uint8Array);
  }

  /** To be awaited before the vault's own connection is closed, and before its file is deleted or replaced. */
  async close(databasePath: string): Promise<void> {
    const reader = this.#readers.get(databasePath);
    this.#readers.delete(databasePath);
    await reader?.close();
  }

  async shutdown(): Promise<void> {
    this.#isShutDown = true;
    await Promise.all([...this.#readers.keys()].map((databasePath) => this.close(databasePath)));
  }

  #readerOf(databasePath: string): VaultReader {
    if (this.#isShutDown) throw new Error("Vaults are no longer read: the application is ending");
    const reader = this.#readers.get(databasePath) ?? new VaultReader();
    this.#readers.set(databasePath, reader);
    return reader;
  }
}
