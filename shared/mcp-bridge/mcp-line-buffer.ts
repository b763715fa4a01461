const LINE_FEED = 0x0a;
const NOTHING = Buffer.alloc(0);

/** Cuts what comes over a stream into lines. A character whose bytes come apart is read whole. */
export class McpLineBuffer {
  /** Its capacity grows by doubling: a long line may come in very small pieces. */
  #pending = NOTHING;
  #pendingBytes = 0;

  /** How much there is of the line that hasn't ended. */
  get pendingBytes(): number {
    return this.#pendingBytes;
  }

  /** Gives the lines that are complete now, but for blank ones. */
  push(chunk: Buffer): string[] {
    const lines: string[] = [];
    let start = 0;
    // Only the new chunk can hold the end of a line.
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      const line = this.#complete(chunk.subarray(start, end));
      if (/\S/.test(line)) lines.push(line);
      start = end + 1;
    }
    this.#keep(chunk.subarray(start));
    return lines;
  }

  clear(): void {
    this.#pending = NOTHING;
    this.#pendingBytes = 0;
  }

  #complete(end: Buffer): string {
    if (this.#pendingBytes === 0) return end.toString("utf8");
    this.#keep(end);
    const line = this.#pending.toString("utf8", 0, this.#pendingBytes);
    this.clear();
    return line;
  }

  #keep(bytes: Buffer): void {
    const length = this.#pendingBytes + bytes.length;
    if (length > this.#pending.length) {
      const larger = Buffer.allocUnsafe(Math.max(length, 2 * this.#pending.length));
      this.#pending.copy(larger, 0, 0, this.#pendingBytes);
      this.#pending = larger;
    }
    bytes.copy(this.#pending, this.#pendingBytes);
    this.#pendingBytes = length;
  }
}
