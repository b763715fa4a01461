/*
 * Reads the container as a row of attributes and gathers them into files. An attribute with the id
 * BEGINNING opens a file, and those after it describe that file until the next one opens;
 * PROPERTIES holds a list of its own, which may bring a longer name and a type. A RangeError,
 * thrown here or by a Buffer read past the end, stops the walk but keeps the files found so far.
 */
import type { MimeFile } from "./read-mime.ts";

const SIGNATURE = 0x223e9f78;
const BEGINNING = 0x9002;
const TITLE = 0x8010;
const DATA = 0x800f;
const PROPERTIES = 0x9005;
const LONG_NAME = 0x3707;
const CONTENT_TYPE = 0x370e;
const ANSI_TEXT = 0x1e;
const UNICODE_TEXT = 0x1f;
const VARIABLE_TYPES: readonly number[] = [0x0d, ANSI_TEXT, UNICODE_TEXT, 0x102];
const LONG_TYPES: readonly number[] = [0x05, 0x06, 0x07, 0x14, 0x40];
const GUID_TYPE = 0x48;
const SEVERAL_VALUES = 0x1000;

type UnfinishedFile = { -readonly [Field in keyof MimeFile]?: MimeFile[Field] };

/** The files in a "winmail.dat", in which some versions of Outlook send what is attached to a mail. */
export function extractWinmailFiles(container: Buffer): MimeFile[] {
  const files: UnfinishedFile[] = [];
  try {
    for (const { id, data } of readAttributes(container)) {
      if (id === BEGINNING) files.push({});
      const file = files.at(-1);
      if (file) describeFile(file, id, data);
    }
  } catch (error) {
    // What came before the damage is whole.
    if (!(error instanceof RangeError)) throw error;
  }
  // A file whose data was never reached is dropped, even if its title is known.
  return files.flatMap(({ filename = null, mimeType = "application/octet-stream", content }) =>
    content ? [{ filename, mimeType, content }] : [],
  );
}

function describeFile(file: UnfinishedFile, id: number, data: Buffer): void {
  // Fills a gap only, so the long name stays whichever of the two comes first.
  if (id === TITLE) file.filename ??= textOf(data, ANSI_TEXT);
  if (id === DATA) file.content = data;
  if (id !== PROPERTIES) return;
  for (const { tag, type, value } of readProperties(data)) {
    if (tag === LONG_NAME) file.filename = textOf(value, type);
    if (tag === CONTENT_TYPE) file.mimeType = textOf(value, type);
  }
}

function* readAttributes(container: Buffer) {
  if (container.length < 6 || container.readUInt32LE(0) !== SIGNATURE) return;
  let at = 6;
  while (at < container.length) {
    const id = container.readUInt16LE(at + 1);
    const length = container.readUInt32LE(at + 5);
    const end = at + 9 + length;
    // Needed because subarray would shorten the data without a word, and a cut file would pass for
    // whole.
    if (end > container.length) throw new RangeError("The file ends within an attribute");
    yield { id, data: container.subarray(at + 9, end) };
    // A checksum follows.
    at = end + 2;
  }
}

function* readProperties(data: Buffer) {
  let at = 4;
  const readLength = () => {
    at += 4;
    return data.readUInt32LE(at - 4);
  };
  const take = (length: number) => {
    const value = data.subarray(at, at + length);
    // Values are padded to four bytes: one of 5 bytes moves on by 8.
    at += Math.ceil(length / 4) * 4;
    return value;
  };
  for (let left = data.readUInt32LE(0); left > 0; left -= 1) {
    const type = data.readUInt16LE(at);
    const tag = data.readUInt16LE(at + 2);
    at += 4;
    // Such tags carry a name before the value: 16 bytes, a kind, then a text or a number of 4
    // bytes.
    if (tag >= 0x8000) {
      take(16);
      const isNamedByText = readLength() === 1;
      if (isNamedByText) take(readLength());
      else take(4);
    }
    const single = type & ~SEVERAL_VALUES;
    const isVariable = VARIABLE_TYPES.includes(single);
    const count = isVariable || type & SEVERAL_VALUES ? readLength() : 1;
    // The second condition stops a damaged count from running on beyond the data.
    for (let index = 0; index < count && at < data.length; index += 1) {
      yield { tag, type: single, value: take(isVariable ? readLength() : sizeOf(single)) };
    }
  }
}

function sizeOf(type: number): number {
  if (type === GUID_TYPE) return 16;
  return LONG_TYPES.includes(type) ? 8 : 4;
}

function textOf(value: Buffer, type: number): string {
  const text = value.toString(type === UNICODE_TEXT ? "utf16le" : "latin1");
  return text.replace(/\0.*$/s, "");
}
