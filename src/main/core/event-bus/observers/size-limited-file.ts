import { appendFile, mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { dirname, parse } from "node:path";

export interface SizeLimitedFileOptions {
  /** A file that has reached this size is continued in the next one. */
  readonly maxBytes: number;
  /** With the one being written. */
  readonly maxFiles: number;
  /**
   * True keeps the newest records under the plain name and numbers the older files, "events1.json" being the
   * newest of them; false gives each new file the next number.
   */
  readonly isTailable: boolean;
  readonly onError: (error: unknown) => void;
}

/** A log file that starts anew when it is full and removes its oldest part. */
export class SizeLimitedFile {
  readonly #path: string;
  readonly #options: SizeLimitedFileOptions;
  readonly #waiting: string[] = [];
  #work: Promise<void>;
  #bytes = 0;
  #number = 0;

  constructor(path: string, options: SizeLimitedFileOptions) {
    this.#path = path;
    this.#options = options;
    this.#work = this.#open().catch(options.onError);
  }

  write(record: string): void {
    this.#waiting.push(record);
    if (this.#waiting.length > 1) return;
    this.#work = this.#work.then(() => this.#writeWaiting()).catch(this.#options.onError);
  }

  /** Resolves when all records so far are written. */
  flush(): Promise<void> {
    return this.#work;
  }

  async #open(): Promise<void> {
    await mkdir(dirname(this.#path), { recursive: true });
    if (!this.#options.isTailable) this.#number = await this.#findHighestNumber();
    await appendFile(this.#numbered(this.#number), "");
    this.#bytes = (await stat(this.#numbered(this.#number))).size;
  }

  async #writeWaiting(): Promise<void> {
    let text = "";
    for (const record of this.#waiting.splice(0)) {
      if (this.#bytes >= this.#options.maxBytes) {
        await appendFile(this.#numbered(this.#number), text);
        text = "";
        await this.#startNextFile();
      }
      text += record;
      this.#bytes += Buffer.byteLength(record);
    }
    await appendFile(this.#numbered(this.#number), text);
  }

  async #startNextFile(): Promise<void> {
    const { isTailable, maxFiles } = this.#options;
    if (isTailable) {
      for (let number = maxFiles - 1; number > 0; number--) await this.#renumber(number - 1, number);
    } else {
      this.#number += 1;
      if (this.#number >= maxFiles) await rm(this.#numbered(this.#number - maxFiles), { force: true });
    }
    this.#bytes = 0;
  }

  async #renumber(from: number, to: number): Promise<void> {
    try {
      await rename(this.#numbered(from), this.#numbered(to));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    }
  }

  async #findHighestNumber(): Promise<number> {
    const { dir, name, ext } = parse(this.#path);
    const numbers = (await readdir(dir))
      .filter((file) => file.startsWith(name) && file.endsWith(ext))
      .map((file) => Number(file.slice(name.length, -ext.length)));
    return Math.max(0, ...numbers.filter(Number.isInteger));
  }

  #numbered(number: number): string {
    const { dir, name, ext } = parse(this.#path);
    return `${dir}/${name}${number || ""}${ext}`;
  }
}
