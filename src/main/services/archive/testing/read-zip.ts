import { readFileSync } from "node:fs";
import { inflateRawSync } from "node:zlib";

/** What a small zip archive holds, by the names of its entries. */
export function readZip(path: string): Map<string, Buffer> {
  const bytes = readFileSync(path);
  const directoryEnd = bytes.lastIndexOf("PK\x05\x06", undefined, "latin1");
  const entries = new Map<string, Buffer>();
  let position = bytes.readUInt32LE(directoryEnd + 16);
  while (position < directoryEnd) {
    const isCompressed = bytes.readUInt16LE(position + 10) !== 0;
    const size = bytes.readUInt32LE(position + 20);
    const nameEnd = position + 46 + bytes.readUInt16LE(position + 28);
    const header = bytes.readUInt32LE(position + 42);
    const start = header + 30 + bytes.readUInt16LE(header + 26) + bytes.readUInt16LE(header + 28);
    const content = bytes.subarray(start, start + size);
    entries.set(
      bytes.toString("utf8", position + 46, nameEnd),
      isCompressed ? inflateRawSync(content) : content,
    );
    position = nameEnd + bytes.readUInt16LE(position + 30) + bytes.readUInt16LE(position + 32);
  }
  return entries;
}
