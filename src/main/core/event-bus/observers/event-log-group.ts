import { type EventLogRecord, toJsonRecord, toTextRecord } from "./event-log-format.ts";
import type { SizeLimitedFile } from "./size-limited-file.ts";

/** Log files that get the same records, as JSON or as text. */
export class EventLogGroup {
  readonly #jsonFile: SizeLimitedFile;
  readonly #textFiles: readonly SizeLimitedFile[];

  constructor(jsonFile: SizeLimitedFile, ...textFiles: SizeLimitedFile[]) {
    this.#jsonFile = jsonFile;
    this.#textFiles = textFiles;
  }

  log(level: EventLogRecord["level"], message: string, fields: EventLogRecord["fields"]): void {
    const record = { level, message, fields };
    const time = new Date();
    this.#jsonFile.write(toJsonRecord(record, time));
    if (this.#textFiles.length === 0) return;
    const text = toTextRecord(record, time);
    for (const file of this.#textFiles) file.write(text);
  }

  /** Resolves when all records so far are in their files. */
  async flush(): Promise<void> {
    await Promise.all([this.#jsonFile, ...this.#textFiles].map((file) => file.flush()));
  }
}
