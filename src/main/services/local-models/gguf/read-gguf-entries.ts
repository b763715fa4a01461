import { GGUF_MAGIC } from "../validate-gguf-path.ts";
import type { GgufFileReader } from "./gguf-file-reader.ts";
import { FIXED_WIDTH_TYPES, type GgufScalar, GgufValueType } from "./gguf-value-type.ts";

const MAX_ENTRIES = 10_000;
const MAX_TEXT_BYTES = 64 * 1024 ** 2;
const MAX_FIXED_WIDTH_LIST_BYTES = 1024 ** 3;
const MAX_LISTED_TEXTS = 10_000_000;

export interface GgufHeader {
  /** Tables of weights, which are described behind the entries. */
  readonly tensorCount: bigint;
  readonly entryCount: number;
}

/** One line of a model's description. */
export interface GgufEntry {
  readonly key: string;
  readonly type: number;
  /** Absent for lists, and for texts that nobody asked for. */
  readonly value?: GgufScalar;
  /** Only for lists. */
  readonly list?: { readonly type: number; readonly length: number };
}

export interface GgufEntryWishes {
  /** Which texts to decode. */
  wantsText(key: string): boolean;
  /** Gets the texts of a list, one after another. Each is overwritten later. */
  visitorFor?(key: string): ((text: Buffer) => void) | undefined;
}

/** Reads a model's description, which follows the header. */
export async function* readGgufEntries(
  reader: GgufFileReader,
  { entryCount }: GgufHeader,
  wishes: GgufEntryWishes,
): AsyncGenerator<GgufEntry> {
  for (let index = 0; index < entryCount; index += 1) {
    const key = await readText(reader, "metadata key");
    const type = (await reader.read(4)).readUInt32LE();
    const fixedWidth = FIXED_WIDTH_TYPES.get(type);
    if (fixedWidth) yield { key, type, value: fixedWidth.decode(await reader.read(fixedWidth.bytes)) };
    else if (type === GgufValueType.ARRAY) {
      yield { key, type, list: await passList(reader, key, wishes.visitorFor?.(key)) };
    } else if (type !== GgufValueType.STRING) throw new Error(`unsupported metadata type ${type}`);
    else if (wishes.wantsText(key)) yield { key, type, value: await readText(reader, key) };
    else {
      await reader.skip(await readCount(reader, key));
      yield { key, type };
    }
  }
}

/** Reads how a model file begins. */
export async function readGgufHeader(reader: GgufFileReader): Promise<GgufHeader> {
  const magic = await reader.read(GGUF_MAGIC.length);
  if (!magic.equals(GGUF_MAGIC)) throw new Error("magic header is not GGUF");
  const version = (await reader.read(4)).readUInt32LE();
  if (version < 2 || version > 3) throw new Error(`unsupported GGUF version ${version}`);
  const tensorCount = (await reader.read(8)).readBigUInt64LE();
  const entryCount = await readCount(reader, "metadata_kv_count");
  if (entryCount > MAX_ENTRIES) {
    throw new Error(`metadata entry count ${entryCount} exceeds ${MAX_ENTRIES}`);
  }
  return { tensorCount, entryCount };
}

async function passList(
  reader: GgufFileReader,
  key: string,
  visit?: (text: Buffer) => void,
): Promise<GgufEntry["list"]> {
  const type = (await reader.read(4)).readUInt32LE();
  const length = await readCount(reader, `${key}.length`);
  const fixedWidth = FIXED_WIDTH_TYPES.get(type);
  if (fixedWidth) {
    const bytes = length * fixedWidth.bytes;
    if (bytes > MAX_FIXED_WIDTH_LIST_BYTES) {
      throw new Error(`metadata array ${key} is too large to skip safely`);
    }
    await reader.skip(bytes);
  } else if (type !== GgufValueType.STRING) throw new Error(`unsupported array type ${type}`);
  else if (length > MAX_LISTED_TEXTS) {
    throw new Error(`metadata array ${key} has too many variable-width values`);
  } else await passTexts(reader, key, length, visit);
  return { type, length };
}

/** A vocabulary has hundreds of thousands of them: it waits only where the next block must be read. */
async function passTexts(
  reader: GgufFileReader,
  key: string,
  count: number,
  visit?: (text: Buffer) => void,
): Promise<void> {
  for (let index = 0; index < count; index += 1) {
    const length = toCount(reader.readBuffered(8) ?? (await reader.read(8)), key);
    const buffered = reader.readBuffered(length);
    if (visit) visit(buffered ?? (await readTextBytes(reader, key, length)));
    else if (!buffered) await reader.skip(length);
  }
}

async function readText(reader: GgufFileReader, name: string): Promise<string> {
  return (await readTextBytes(reader, name, await readCount(reader, name))).toString();
}

async function readTextBytes(reader: GgufFileReader, name: string, length: number): Promise<Buffer> {
  if (length > (await reader.getFileSize())) throw new Error("unexpected end of file");
  if (length > MAX_TEXT_BYTES) throw new Error(`text of ${name} is too long to read safely`);
  return reader.read(length);
}

/** Of bytes or values. */
export async function readCount(reader: GgufFileReader, name: string): Promise<number> {
  return toCount(await reader.read(8), name);
}

function toCount(bytes: Buffer, name: string): number {
  const count = bytes.readUInt32LE(4) * 2 ** 32 + bytes.readUInt32LE(0);
  if (!Number.isSafeInteger(count)) throw new Error(`${name} is not a safe integer`);
  return count;
}
