import { isUtf8 } from "node:buffer";
import { closeSync, fstatSync, open } from "node:fs";
import { pipeline, type Readable } from "node:stream";
import { promisify } from "node:util";
import { crc32, createInflateRaw, inflateRawSync } from "node:zlib";
import {
  type Entry,
  fromBufferPromise,
  fromRandomAccessReaderPromise,
  getFileNameLowLevel,
  type ZipFile,
} from "yauzl";
import { PIECE_BYTES, WindowedFileReader } from "./windowed-file-reader.ts";

const STORED = 0;
const DEFLATED = 8;
const OPTIONS = { autoClose: false, lazyEntries: true, decodeStrings: false };

/** An entry of an archive. */
export interface ZipEntry {
  /** With "/" between folders, and without one at its beginning. */
  readonly path: string;
  readonly isFolder: boolean;
  readonly sizeBytes: number;
  readonly raw: Entry;
}

type BytesReader = Pick<WindowedFileReader, "readBytes">;

/** An archive that is read entry by entry. Some names may lead out of it: whoever unpacks them must check them. */
export class ZipArchive {
  readonly entries: readonly ZipEntry[];
  readonly #file: ZipFile;
  readonly #reader: BytesReader;

  private constructor(file: ZipFile, reader: BytesReader, entries: readonly ZipEntry[]) {
    this.#file = file;
    this.#reader = reader;
    this.entries = entries;
  }

  /** By its path, or as the bytes that it consists of. */
  static async open(source: string | Buffer): Promise<ZipArchive> {
    const { file, reader } = await (typeof source === "string" ? openFile(source) : openBytes(source));
    try {
      const entries: ZipEntry[] = [];
      for await (const entry of file.eachEntry()) entries.push(describeEntry(entry));
      return new ZipArchive(file, reader, entries);
    } catch (error) {
      file.close();
      throw error;
    }
  }

  /** Gives the bytes piece by piece, and fails at the end when they are not those that were packed. */
  async *read({ raw, path }: ZipEntry): AsyncGenerator<Buffer> {
    if (raw.isEncrypted()) throw new Error(`"${path}" is protected by a password`);
    let checksum = 0;
    let byteCount = 0;
    for await (const chunk of await this.#decode(raw)) {
      checksum = crc32(chunk, checksum);
      byteCount += chunk.length;
      if (byteCount > raw.uncompressedSize) throw new Error(`"${path}" is larger than it says`);
      yield chunk;
    }
    if (checksum !== raw.crc32) throw new Error(`"${path}" is damaged`);
  }

  close(): void {
    this.#file.close();
  }

  /** Each piece of a stream goes through another thread. So these are large, and small files do without a stream. */
  async #decode(entry: Entry): Promise<AsyncIterable<Buffer> | readonly Buffer[]> {
    const { compressionMethod, compressedSize, uncompressedSize } = entry;
    // Of anything else, it is told that it can't be read.
    if (compressionMethod !== DEFLATED && compressionMethod !== STORED) {
      return this.#file.openReadStreamPromise(entry);
    }
    const isDeflated = compressionMethod === DEFLATED;
    if (Math.max(compressedSize, uncompressedSize) <= PIECE_BYTES) {
      const { fileDataStart } = await this.#file.readLocalFileHeaderPromise(entry, { minimal: true });
      const packed = await this.#reader.readBytes(fileDataStart, compressedSize);
      return [isDeflated ? inflateRawSync(packed, { maxOutputLength: uncompressedSize + 1 }) : packed];
    }
    const packed: Readable = await this.#file.openReadStreamPromise(entry, { decodeFileData: false });
    // Whoever reads is told what fails.
    return isDeflated
      ? pipeline(packed, createInflateRaw({ chunkSize: PIECE_BYTES }), () => undefined)
      : packed;
  }
}

async function openFile(path: string): Promise<{ file: ZipFile; reader: BytesReader }> {
  const fd = await promisify(open)(path, "r");
  try {
    const { size } = fstatSync(fd);
    const reader = new WindowedFileReader(fd);
    return { file: await fromRandomAccessReaderPromise(reader, size, OPTIONS), reader };
  } catch (error) {
    closeSync(fd);
    throw error;
  }
}

async function openBytes(bytes: Buffer): Promise<{ file: ZipFile; reader: BytesReader }> {
  const readBytes = async (start: number, length: number) => bytes.subarray(start, start + length);
  return { file: await fromBufferPromise(bytes, OPTIONS), reader: { readBytes } };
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
