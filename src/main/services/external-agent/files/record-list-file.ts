import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { type ZodType, z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface RecordListFileOptions<Item> {
  /** Its order of fields is the file's, which makes the file easy to compare. */
  readonly schema: ZodType<Item>;
  /** What messages call the records. */
  readonly subject: string;
  readonly logger: Pick<NamedLogger, "warn">;
}

/** Keeps a short list of records in a JSON file. */
export class RecordListFile<Item> {
  readonly #path: string;
  readonly #options: RecordListFileOptions<Item>;
  #isDamaged = false;

  constructor(path: string, options: RecordListFileOptions<Item>) {
    this.#path = path;
    this.#options = options;
  }

  /** Nothing where the file can't be read. */
  async load(): Promise<Item[]> {
    const { schema, subject, logger } = this.#options;
    try {
      const text = await readFile(this.#path, "utf8");
      return text.trim() ? z.array(schema).parse(JSON.parse(text)) : [];
    } catch (error) {
      if (hasErrorCode(error, "ENOENT")) return [];
      this.#isDamaged = true;
      logger.warn(`Failed to load ${subject}`, { filePath: this.#path, error: messageOf(error) });
      return [];
    }
  }

  async save(items: readonly Item[]): Promise<void> {
    const { schema, subject } = this.#options;
    const text = `${JSON.stringify(z.array(schema).parse(items), null, 2)}\n`;
    const temporaryPath = `${this.#path}.${process.pid}.${Date.now()}.tmp`;
    await mkdir(dirname(this.#path), { recursive: true });
    try {
      await writeFile(temporaryPath, text, { flush: true, mode: 0o600 }).catch((cause) => {
        throw new Error(`Failed to write ${subject}: ${temporaryPath}`, { cause });
      });
      await this.#setDamagedFileAside();
      await rename(temporaryPath, this.#path);
    } finally {
      await rm(temporaryPath, { force: true }).catch(() => {});
    }
  }

  /** It may hold records that somebody can still read out of it. */
  async #setDamagedFileAside(): Promise<void> {
    if (!this.#isDamaged) return;
    await rename(this.#path, `${this.#path}.damaged-${Date.now()}`).catch((error) => {
      if (!hasErrorCode(error, "ENOENT")) throw error;
    });
    this.#isDamaged = false;
  }
}
