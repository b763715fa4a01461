import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import type { CsvRecord } from "../../shared/csv.ts";
import { CsvText } from "./csv-text.ts";
import { SNAPSHOT_FAILURES } from "./load-blocks-csv.ts";
import { nameFields, PackageCsv } from "./package-csv.ts";

/** So little that it is compared before it leaves the processor's own memory. */
const READ_AT_ONCE_BYTES = 256 * 1024;

/** The `blocks.csv` of an event, whose records are only parsed on demand. It doesn't wait, so it belongs in a thread. */
export class SnapshotFile {
  readonly path: string;
  readonly columns: readonly string[];
  readonly size: number;
  /** Where a record begins. */
  position: number;
  readonly #file: number;
  #buffer = Buffer.allocUnsafeSlow(READ_AT_ONCE_BYTES);
  #readFrom = 0;
  #readLength = 0;

  private constructor(path: string, { columns, position }: PackageCsv) {
    this.path = path;
    this.columns = columns;
    this.position = position;
    this.#file = openSync(path, "r");
    this.size = fstatSync(this.#file).size;
  }

  static async open(path: string): Promise<SnapshotFile> {
    const csv = await PackageCsv.open(path, SNAPSHOT_FAILURES);
    try {
      return new SnapshotFile(path, csv);
    } finally {
      await csv.close();
    }
  }

  /** Whether the next bytes are those that another snapshot has next. */
  continuesLike(other: SnapshotFile, length: number): boolean {
    for (let compared = 0; compared < length; compared += READ_AT_ONCE_BYTES) {
      const count = Math.min(length - compared, READ_AT_ONCE_BYTES);
      const own = this.#bytesAt(this.position + compared, count);
      if (own.length < count || !own.equals(other.#bytesAt(other.position + compared, count))) return false;
    }
    return true;
  }

  /** The next records as they are written, as many as fit into so many bytes but at least one. */
  peek(length: number): string[] {
    const records: string[] = [];
    for (let read = length; records.length === 0 && this.position < this.size; read *= 2) {
      const bytes = this.#bytesAt(this.position, read);
      const text = new CsvText(bytes.toString("latin1"), this.position + bytes.length >= this.size);
      for (let raw = text.nextRawRecord(); raw !== undefined; raw = text.nextRawRecord()) records.push(raw);
    }
    return records;
  }

  /** Each character of a record stands for a byte. */
  pass(records: readonly string[]): void {
    for (const record of records) this.position += record.length;
  }

  parse(raw: string): CsvRecord {
    return nameFields(this.columns, new CsvText(raw, true).nextRecord() ?? []);
  }

  close(): void {
    closeSync(this.#file);
  }

  /** Good until the next call. Fewer at the end of the file. */
  #bytesAt(position: number, length: number): Buffer {
    const end = Math.min(position + length, this.size);
    if (position < this.#readFrom || end > this.#readFrom + this.#readLength) {
      if (length > this.#buffer.length) this.#buffer = Buffer.allocUnsafeSlow(length);
      this.#readLength = readSync(this.#file, this.#buffer, 0, this.#buffer.length, position);
      this.#readFrom = position;
    }
    return this.#buffer.subarray(position - this.#readFrom, end - this.#readFrom);
  }
}
