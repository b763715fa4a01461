/*
 * Wraps a write stream so that its owner writes, then either closes or aborts, and learns of
 * failures through the promises.
 */
import { once } from "node:events";
import type { WriteStream } from "node:fs";
import { finished } from "node:stream/promises";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { FileSink } from "./storage-adapter.ts";

export class FileStreamSink implements FileSink {
  readonly #stream: WriteStream;
  readonly #virtualPath: string;
  readonly #logger: NamedLogger;
  /**
   * Kept because a stream can fail between two calls; the next write or close throws it.
   */
  #failure?: Error;

  constructor(stream: WriteStream, virtualPath: string, logger: NamedLogger) {
    this.#stream = stream;
    this.#virtualPath = virtualPath;
    this.#logger = logger;
    // Without a listener, Node would throw the stream's error as an uncaught exception.
    stream.on("error", (error) => {
      this.#failure = error;
    });
  }

  async write(chunk: Uint8Array): Promise<void> {
    if (this.#failure) throw this.#failure;
    // False means that the buffer is full. The wait rejects if the stream fails meanwhile.
    if (!this.#stream.write(chunk)) await once(this.#stream, "drain");
  }

  async close(): Promise<void> {
    if (this.#failure) throw this.#failure;
    this.#stream.end();
    await finished(this.#stream);
    this.#logger.debug("Write stream closed successfully", { virtualPath: this.#virtualPath });
  }

  async abort(reason: string): Promise<void> {
    this.#stream.destroy(new Error(reason));
    // Rejects with the reason just given, which is expected here.
    await finished(this.#stream).catch(() => {});
    this.#logger.warn("Write stream aborted", { virtualPath: this.#virtualPath, reason });
  }
}
