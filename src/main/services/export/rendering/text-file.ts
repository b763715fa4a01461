import { closeSync, ftruncateSync, openSync, writeFileSync } from "node:fs";

/** Takes what is rendered, piece by piece. */
export interface TextOutput {
  write(text: string): void;
}

const WRITTEN_AT_ONCE_CHARS = 1 << 20;

/** A new file that can become larger than any text in memory. */
export class TextFile implements TextOutput {
  readonly #file: number;
  #pending = "";
  #size = 0;

  constructor(path: string) {
    this.#file = openSync(path, "w");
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
    writeFileSync(this.#file, bytes);
    this.#size += bytes.length;
  }

  /** Forgets what came after this size, written or not. */
  cutBackTo(size: number): void {
    this.#pending = "";
    ftruncateSync(this.#file, size);
    this.#size = size;
  }

  /** Without `flush`, what is pending is given up. */
  close(): void {
    closeSync(this.#file);
  }
}
