import { createHash } from "node:crypto";
import { closeSync, openSync, rmSync, writeFileSync } from "node:fs";

const GROUP_CHARACTERS = 4;
const GROUP_BYTES = 3;
/** 256 KiB of bytes, less one: only whole groups of four characters can be decoded. */
export const FLUSH_THRESHOLD = 349_524;

/** What is decoded waits there for the disk: long texts are slow to join. It serves one file at a time. */
export const createSpoolBuffer = (): Buffer =>
  Buffer.allocUnsafe((FLUSH_THRESHOLD / GROUP_CHARACTERS) * GROUP_BYTES);

const OWNER_ONLY = 0o600;

/** A file that is decoded from a base64 text as that comes in. Only its end tells whether the disk took all of it. */
export class SpooledFile {
  readonly path: string;
  size = 0;
  readonly #md5 = createHash("md5");
  readonly #sha256 = createHash("sha256");
  readonly #computeHashes: boolean;
  readonly #buffer: Buffer;
  #descriptor: number | undefined;
  #failure: unknown;
  /** The beginning of a group. */
  #rest = "";
  #decodedBytes = 0;

  constructor(path: string, computeHashes: boolean, buffer: Buffer) {
    this.#buffer = buffer;
    this.path = path;
    this.#computeHashes = computeHashes;
    this.#attempt(() => {
      this.#descriptor = openSync(path, "wx", OWNER_ONLY);
    });
  }

  write(text: string): void {
    const base64 = text.replace(/\s+/g, "");
    const first = this.#rest === "" ? 0 : GROUP_CHARACTERS - this.#rest.length;
    const head = this.#rest + base64.slice(0, first);
    if (head.length % GROUP_CHARACTERS !== 0) {
      this.#rest = head;
      return;
    }
    this.#decode(head);
    const end = base64.length - ((base64.length - first) % GROUP_CHARACTERS);
    for (let start = first; start < end; start += FLUSH_THRESHOLD) {
      this.#decode(base64.slice(start, Math.min(start + FLUSH_THRESHOLD, end)));
    }
    this.#rest = base64.slice(end);
  }

  end(): void {
    this.#decode(this.#rest);
    this.#flush();
    this.#close();
    if (this.#failure) throw this.#failure;
  }

  digest(): { hash: string; sha256: string } {
    return { hash: this.#md5.digest("hex"), sha256: this.#sha256.digest("hex") };
  }

  remove(): void {
    this.#close();
    rmSync(this.path, { force: true });
  }

  /** At most as many characters as fit. */
  #decode(base64: string): void {
    if (this.#decodedBytes + (base64.length / GROUP_CHARACTERS) * GROUP_BYTES > this.#buffer.length)
      this.#flush();
    this.#decodedBytes += this.#buffer.write(base64, this.#decodedBytes, "base64");
  }

  #flush(): void {
    const bytes = this.#buffer.subarray(0, this.#decodedBytes);
    this.#decodedBytes = 0;
    this.size += bytes.length;
    if (this.#computeHashes) {
      this.#md5.update(bytes);
      this.#sha256.update(bytes);
    }
    // Waits for the disk, so that no attachment piles up in memory.
    this.#attempt(() => writeFileSync(this.#descriptor!, bytes));
  }

  #close(): void {
    const descriptor = this.#descriptor;
    this.#descriptor = undefined;
    if (descriptor !== undefined) this.#attempt(() => closeSync(descriptor));
  }

  #attempt(step: () => void): void {
    if (this.#failure) return;
    try {
      step();
    } catch (error) {
      this.#failure = error;
    }
  }
}
