import { close, createReadStream, read } from "node:fs";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { RandomAccessReader } from "yauzl";

const readInto = promisify(read);

/** For streams: the file is read again after each of them. */
const KEEPING_OPEN = { read, close: (_fd: number, callback: (error: null) => void) => callback(null) };

const WINDOW_BYTES = 128 * 1024;
export const PIECE_BYTES = 512 * 1024;

/** Reads many small pieces that lie side by side, such as the names in an archive, with few accesses to the disk. */
export class WindowedFileReader extends RandomAccessReader {
  readonly #fd: number;
  #window = { start: 0, bytes: Buffer.alloc(0) };

  constructor(fd: number) {
    super();
    this.#fd = fd;
  }

  override _readStreamForRange(start: number, end: number): Readable {
    return createReadStream("", {
      fd: this.#fd,
      fs: KEEPING_OPEN,
      start,
      end: end - 1,
      highWaterMark: PIECE_BYTES,
    });
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    this.#copy(buffer.subarray(offset, offset + length), position).then(() => callback(null), callback);
  }

  override close(callback: (error: Error | null) => void): void {
    close(this.#fd, callback);
  }

  async readBytes(start: number, length: number): Promise<Buffer> {
    const bytes = Buffer.allocUnsafe(length);
    await this.#copy(bytes, start);
    return bytes;
  }

  async #copy(target: Buffer, position: number): Promise<void> {
    let window = this.#window;
    if (position < window.start || position + target.length > window.start + window.bytes.length) {
      const bytes = Buffer.allocUnsafe(Math.max(target.length, WINDOW_BYTES));
      const { bytesRead } = await readInto(this.#fd, bytes, 0, bytes.length, position);
      window = { start: position, bytes: bytes.subarray(0, bytesRead) };
      this.#window = window;
    }
    const begin = position - window.start;
    if (window.bytes.copy(target, 0, begin, begin + target.length) < target.length) {
      throw new Error("The file ends too early");
    }
  }
}
