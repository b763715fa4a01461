import { type FileHandle, open } from "node:fs/promises";
import { messageOf } from "../../../../libs/message-of.ts";
import { Pages } from "../../../../libs/pages.ts";
import type { CsvRecord } from "../../shared/csv.ts";
import { CsvText } from "./csv-text.ts";

const READ_AT_ONCE_BYTES = 1024 * 1024;
/** Often only the header is wanted. */
const FIRST_READ_BYTES = 8 * 1024;
const BYTE_ORDER_MARK = "\uFEFF";
const COMMENT_PREFIX = "# kestrune.blocks-diff";

interface PlacedFields {
  readonly fields: readonly string[];
  /** Where the next record begins in the file. */
  readonly end: number;
}

/** How failures begin; the path and the reason follow. */
export interface CsvFailures {
  readonly parsing: string;
  readonly reading: string;
}

const FAILURES: CsvFailures = { parsing: "CSV parse error in", reading: "File read error for" };

/** Reads a CSV file of an event package from its start to its end, or from wherever one of its records begins. */
export class PackageCsv {
  readonly #path: string;
  readonly #failures: CsvFailures;
  readonly #file: FileHandle;
  #columns: readonly string[] = [];
  /** Read, but not taken yet, from `#next` on. */
  #pending: readonly PlacedFields[] = [];
  #next = 0;
  #readTo = 0;
  #position = 0;

  private constructor(path: string, failures: CsvFailures, file: FileHandle) {
    this.#path = path;
    this.#failures = failures;
    this.#file = file;
  }

  static async open(path: string, failures = FAILURES): Promise<PackageCsv> {
    const file = await open(path, "r").catch((error) => fail(failures.reading, path, error));
    const csv = new PackageCsv(path, failures, file);
    try {
      await csv.#readHeader();
      return csv;
    } catch (error) {
      await csv.close();
      throw error;
    }
  }

  /** Where the next record begins in the file. */
  get position(): number {
    return this.#position;
  }

  /** Whether the next record is there already, as when it was too large for the last page. */
  get hasReadAhead(): boolean {
    return this.#next < this.#pending.length;
  }

  get columns(): readonly string[] {
    return this.#columns;
  }

  seek(position: number): void {
    this.#pending = [];
    this.#next = 0;
    this.#readTo = position;
    this.#position = position;
  }

  async skip(count: number): Promise<void> {
    for (let skipped = 0; skipped < count && (await this.#takeFields()); ) skipped += 1;
  }

  /** The next records, as far as they are one page. There are none only at the end of the file. */
  async take(count: number): Promise<CsvRecord[]> {
    const pages = new Pages<CsvRecord>(count);
    for (let taken = 0; taken < count; taken += 1) {
      if (this.#next >= this.#pending.length && !(await this.#hasMore())) break;
      const page = pages.add(nameFields(this.#columns, this.#pending[this.#next]!.fields));
      if (page) return page;
      this.#takePending();
    }
    return pages.end();
  }

  async close(): Promise<void> {
    await this.#file.close();
  }

  async #readHeader(): Promise<void> {
    for (let fields = await this.#takeFields(); fields; fields = await this.#takeFields()) {
      const [first = "", ...others] = fields;
      const name = first.replace(BYTE_ORDER_MARK, "");
      if (name.startsWith(COMMENT_PREFIX)) continue;
      this.#columns = [name, ...others];
      return;
    }
  }

  async #takeFields(): Promise<readonly string[] | undefined> {
    return (await this.#hasMore()) ? this.#takePending() : undefined;
  }

  async #hasMore(): Promise<boolean> {
    while (this.#next >= this.#pending.length) if (!(await this.#readOn())) return false;
    return true;
  }

  #takePending(): readonly string[] {
    const { fields, end } = this.#pending[this.#next]!;
    this.#next += 1;
    this.#position = end;
    return fields;
  }

  async #readOn(): Promise<boolean> {
    const start = this.#readTo;
    const { size } = await this.#file.stat();
    for (let length = start === 0 ? FIRST_READ_BYTES : READ_AT_ONCE_BYTES; start < size; length *= 2) {
      const { buffer, bytesRead } = await this.#file
        .read(Buffer.allocUnsafe(length), 0, length, start)
        .catch((error) => fail(this.#failures.reading, this.#path, error));
      if (bytesRead === 0) return false;
      const text = new CsvText(buffer.toString("latin1", 0, bytesRead), start + bytesRead >= size);
      this.#pending = this.#split(text, start);
      this.#next = 0;
      this.#readTo = start + text.position;
      // A single text can be longer than what is read at once.
      if (text.position > 0) return true;
    }
    return false;
  }

  /** Lines without any text are no records. */
  #split(text: CsvText, start: number): readonly PlacedFields[] {
    const records: PlacedFields[] = [];
    try {
      for (let fields = text.nextRecord(); fields; fields = text.nextRecord()) {
        if (fields.length > 1 || fields[0] !== "") records.push({ fields, end: start + text.position });
      }
      return records;
    } catch (error) {
      return fail(this.#failures.parsing, this.#path, error);
    }
  }
}

/** Records may have more or fewer fields than there are columns. */
export function nameFields(columns: readonly string[], fields: readonly string[]): CsvRecord {
  const record: CsvRecord = {};
  const count = Math.min(fields.length, columns.length);
  for (let index = 0; index < count; index += 1) record[columns[index]!] = fields[index]!;
  return record;
}

function fail(failure: string, path: string, cause: unknown): never {
  throw new Error(`${failure} ${path}: ${messageOf(cause)}`, { cause });
}
