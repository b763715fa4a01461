/** Can be set while the thread that reads it is busy. */
export class ScanCancelToken {
  readonly cell: SharedArrayBuffer;
  readonly #flag: Int32Array;

  constructor(cell = new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT)) {
    this.cell = cell;
    this.#flag = new Int32Array(cell);
  }

  get cancelled(): boolean {
    return Atomics.load(this.#flag, 0) === 1;
  }

  cancel(): void {
    Atomics.store(this.#flag, 0, 1);
  }
}
