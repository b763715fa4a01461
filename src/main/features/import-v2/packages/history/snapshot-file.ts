import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import type { CsvRecord } from "../../shared/csv.ts";
import { CsvText } from "./csv-text.ts";
import { SNAPSHOT_FAILURES } from "./load-blocks-csv.ts";
import { nameFields, PackageCsv } from "./package-csv.ts";

const COMPARED_AT_ONCE_BYTES = 1024 * 1024;
const OWN_BYTES = Buffer.allocUnsafeSlow(COMPARED_AT_ONCE_BYTES);
const OTHER_BYTES = Buffer.allocUnsafeSlow(COMPARED_AT_ONCE_BYTES);

/** The `blocks.csv` of an event, whose records are only parsed on demand. It doesn't wait, so it belongs in a thread. */
export class SnapshotFile {
  readonly path: string;
  readonly columns: readonly string[];
  readonly size: number;
  /** Where a record begins. */
  position: number;
  readonly #file: number;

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
    for (let compared = 0; compared < length; compared += COMPARED_AT_ONCE_BYTES) {
      const count = Math.min(length - compared, COMPARED_AT_ONCE_BYTES);
      if (readSync(this.#file, OWN_BYTES, 0, count, this.position + compared) < count) return false;
      if (readSync(other.#file, OTHER_BYTES, 0, count, other.position + compared) < count) return false;
      if (OWN_BYTES.compare(OTHER_BYTES, 0, count, 0, count) !== 0) return false;
    }
    return true;
  }

  /** The next records as they are written, as many as fit into so many bytes but at least one. */
  peek(length: number): string[] {
    const records: string[] = [];
    for (let read = length; records.length === 0 && this.position < this.size; read *= 2) {
      const bytes = Buffer.allocUnsafe(Math.min(read, this.size - this.position));
      const count = readSync(this.#file, bytes, 0, bytes.length, this.position);
      const text = new CsvText(bytes.toString("latin1", 0, count), this.position + count >= this.size);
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
}
