import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { finished } from "node:stream/promises";

/** 256 KiB of bytes, less one: only whole groups of four characters can be decoded. */
export const FLUSH_THRESHOLD = 349_524;

const OWNER_ONLY = 0o600;

/** A file that is decoded from a base64 text as that comes in. */
export class SpooledFile {
  readonly path: string;
  size = 0;
  readonly #stream;
  /** Settles when the file is closed. */
  readonly #closed: Promise<void>;
  readonly #md5 = createHash("md5");
  readonly #sha256 = createHash("sha256");
  readonly #computeHashes: boolean;
  #base64 = "";

  constructor(path: string, computeHashes: boolean) {
    this.path = path;
    this.#computeHashes = computeHashes;
    this.#stream = createWriteStream(path, { flags: "wx", mode: OWNER_ONLY });
    this.#closed = finished(this.#stream);
    // Whoever ends the file hears of it.
    this.#closed.catch(() => {});
  }

  write(text: string): void {
    this.#base64 += text.replace(/\s+/g, "");
    if (this.#base64.length >= FLUSH_THRESHOLD) this.#flush();
  }

  /** Waits until the disk has taken what was written. */
  async drain(): Promise<void> {
    if (!this.#stream.writableNeedDrain) return;
    const drained = new Promise<void>((resolve) => this.#stream.once("drain", resolve));
    await Promise.race([drained, this.#closed.catch(() => {})]);
  }

  async end(): Promise<void> {
    this.#flush();
    this.#decode(this.#base64);
    this.#stream.end();
    await this.#closed;
  }

  digest(): { hash: string; sha256: string } {
    return { hash: this.#md5.digest("hex"), sha256: this.#sha256.digest("hex") };
  }

  async remove(): Promise<void> {
    this.#stream.destroy();
    await this.#closed.catch(() => {});
    await rm(this.path, { force: true });
  }

  #flush(): void {
    const end = this.#base64.length - (this.#base64.length % 4);
    this.#decode(this.#base64.slice(0, end));
    this.#base64 = this.#base64.slice(end);
  }

  #decode(base64: string): void {
    const bytes = Buffer.from(base64, "base64");
    if (bytes.length === 0) return;
    this.size += bytes.length;
    if (this.#computeHashes) {
      this.#md5.update(bytes);
      this.#sha256.update(bytes);
    }
    this.#stream.write(bytes);
  }
}
