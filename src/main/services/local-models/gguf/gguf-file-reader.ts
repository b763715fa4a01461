import type { FileHandle } from "node:fs/promises";

const BLOCK_BYTES = 256 * 1024;

/** Reads a model file from its start, a block at a time, and never more than the file holds. */
export class GgufFileReader {
  readonly #file: FileHandle;
  #size: Promise<number> | undefined;
  #offset = 0;
  #block: Buffer = Buffer.alloc(0);
  #blockStart = 0;

  constructor(file: FileHandle) {
    this.#file = file;
  }

  async read(length: number): Promise<Buffer> {
    return this.readBuffered(length) ?? this.#readOn(length);
  }

  /** Gives nothing when the bytes have not come from the disk yet. Thousands of short texts need no waiting each. */
  readBuffered(length: number): Buffer | undefined {
    const start = this.#offset - this.#blockStart;
    if (start + length > this.#block.length) return undefined;
    this.#offset += length;
    return this.#block.subarray(start, start + length);
  }

  async skip(length: number): Promise<void> {
    await this.#expect(length);
    this.#offset += length;
  }

  getFileSize(): Promise<number> {
    this.#size ??= this.#file.stat().then(({ size }) => size);
    return this.#size;
  }

  async #readOn(length: number): Promise<Buffer> {
    const left = await this.#expect(length);
    const block = Buffer.allocUnsafe(Math.min(Math.max(length, BLOCK_BYTES), left));
    let filled = 0;
    while (filled < length) {
      const { bytesRead } = await this.#file.read(
        block,
        filled,
        block.length - filled,
        this.#offset + filled,
      );
      if (bytesRead === 0) throw new Error("unexpected end of file");
      filled += bytesRead;
    }
    this.#block = block.subarray(0, filled);
    this.#blockStart = this.#offset;
    this.#offset += length;
    return block.subarray(0, length);
  }

  /** Answers how many bytes are left. */
  async #expect(length: number): Promise<number> {
    const left = (await this.getFileSize()) - this.#offset;
    if (length > left) throw new Error("unexpected end of file");
    return left;
  }
}
