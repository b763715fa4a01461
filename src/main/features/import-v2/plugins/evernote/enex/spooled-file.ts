import { createHash } from "node:crypto";
import { closeSync, openSync, rmSync, writeFileSync } from "node:fs";

/** 256 KiB of bytes, less one: only whole groups of four characters can be decoded. */
export const FLUSH_THRESHOLD = 349_524;

const OWNER_ONLY = 0o600;

/** A file that is decoded from a base64 text as that comes in. Only its end tells whether the disk took all of it. */
export class SpooledFile {
  readonly path: string;
  size = 0;
  readonly #md5 = createHash("md5");
  readonly #sha256 = createHash("sha256");
  readonly #computeHashes: boolean;
  #descriptor: number | undefined;
  #failure: unknown;
  #base64 = "";

  constructor(path: string, computeHashes: boolean) {
    this.path = path;
    this.#computeHashes = computeHashes;
    this.#attempt(() => {
      this.#descriptor = openSync(path, "wx", OWNER_ONLY);
    });
  }

  write(text: string): void {
    this.#base64 += text.replace(/\s+/g, "");
    if (this.#base64.length >= FLUSH_THRESHOLD) this.#flush();
  }

  end(): void {
    this.#flush();
    this.#decode(this.#base64);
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
