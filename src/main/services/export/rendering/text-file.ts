import { closeSync, ftruncateSync, openSync, writeFileSync } from "node:fs";

/** Takes what is rendered, piece by piece. */
export interface TextOutput {
  write(text: string): void;
}

const WRITTEN_AT_ONCE_CHARS = 1 << 20;

/** A new file that can become larger than any text in memory. */
export class TextFile implements TextOutput {
  readonly #path: string;
  #file: number | undefined;
  #pending = "";
  #size = 0;

  constructor(path: string) {
    this.#path = path;
  }

  /** In bytes, without what is still to be written. */
  get size(): number {
    return this.#size;
  }

  write(text: string): void {
    this.#pending += text;
    if (this.#pending.length >= WRITTEN_AT_ONCE_CHARS) this.flush();
  }

  flush(): void {
    if (this.#pending === "") return;
    this.writeBytes(Buffer.from(this.#pending));
    this.#pending = "";
  }

  writeBytes(bytes: Uint8Array): void {
    writeFileSync(this.#open(), bytes);
    this.#size += bytes.length;
  }

  /** Writes what is pending and closes the file. */
  end(): void {
    if (this.#file === undefined) {
      // Most files are small, and this way takes half the time.
      writeFileSync(this.#path, this.#pending);
      this.#size = Buffer.byteLength(this.#pending);
      return;
    }
    this.flush();
    this.close();
  }

  /** Forgets what came after this size, written or not. */
  cutBackTo(size: number): void {
    this.#pending = "";
    if (this.#file === undefined) return;
    ftruncateSync(this.#file, size);
    this.#size = size;
  }

  /** What is pending is given up. */
  close(): void {
    if (this.#file !== undefined) closeSync(this.#file);
    this.#file = undefined;
  }

  #open(): number {
    // Appending also holds after the file was cut back.
    this.#file ??= openSync(this.#path, "a");
    return this.#file;
  }
}
