import { isUtf8 } from "node:buffer";
import { closeSync, fstatSync, open } from "node:fs";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { crc32 } from "node:zlib";
import { type Entry, fromRandomAccessReaderPromise, getFileNameLowLevel, type ZipFile } from "yauzl";
import { WindowedFileReader } from "./windowed-file-reader.ts";

/** An entry of an archive. */
export interface ZipEntry {
  /** With "/" between folders, and without one at its beginning. */
  readonly path: string;
  readonly isFolder: boolean;
  readonly sizeBytes: number;
  readonly raw: Entry;
}

/** An archive that is read entry by entry. Some names may lead out of it: whoever unpacks them must check them. */
export class ZipArchive {
  readonly entries: readonly ZipEntry[];
  readonly #file: ZipFile;

  private constructor(file: ZipFile, entries: readonly ZipEntry[]) {
    this.#file = file;
    this.entries = entries;
  }

  static async open(path: string): Promise<ZipArchive> {
    const file = await openFile(path);
    try {
      const entries: ZipEntry[] = [];
      for await (const entry of file.eachEntry()) entries.push(describeEntry(entry));
      return new ZipArchive(file, entries);
    } catch (error) {
      file.close();
      throw error;
    }
  }

  /** Gives the bytes piece by piece, and fails at the end when they are not those that were packed. */
  async *read({ raw, path }: ZipEntry): AsyncGenerator<Buffer> {
    if (raw.isEncrypted()) throw new Error(`"${path}" is protected by a password`);
    const stream: Readable = await this.#file.openReadStreamPromise(raw);
    let checksum = 0;
    for await (const chunk of stream as AsyncIterable<Buffer>) {
      checksum = crc32(chunk, checksum);
      yield chunk;
    }
    if (checksum !== raw.crc32) throw new Error(`"${path}" is damaged`);
  }

  close(): void {
    this.#file.close();
  }
}

async function openFile(path: string): Promise<ZipFile> {
  const fd = await promisify(open)(path, "r");
  try {
    const { size } = fstatSync(fd);
    const options = { autoClose: false, lazyEntries: true, decodeStrings: false };
    return await fromRandomAccessReaderPromise(new WindowedFileReader(fd), size, options);
  } catch (error) {
    closeSync(fd);
    throw error;
  }
}

/** Many programs write UTF-8 without saying so. Read as that, two names in an older encoding could become one. */
export const decodeName = ({
  fileNameRaw,
  generalPurposeBitFlag,
  extraFields,
}: Pick<Entry, "fileNameRaw" | "generalPurposeBitFlag" | "extraFields">): string =>
  isUtf8(fileNameRaw)
    ? fileNameRaw.toString("utf8")
    : getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true);

function describeEntry(entry: Entry): ZipEntry {
  const path = decodeName(entry).replaceAll("\\", "/").replace(/^\/+/, "");
  return { path, isFolder: path.endsWith("/"), sizeBytes: entry.uncompressedSize, raw: entry };
}
