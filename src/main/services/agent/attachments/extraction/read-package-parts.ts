import { text } from "node:stream/consumers";
import { type Entry, fromBufferPromise } from "yauzl";
import { MAX_UNPACKED_BYTES } from "./max-unpacked-bytes.ts";

export interface PackagePart {
  readonly name: string;
  readonly xml: string;
}

const BYTES_PER_MIB = 1024 * 1024;

/** The wanted parts of an Office document, in the order in which it has them. */
export async function readPackageParts(
  bytes: Uint8Array,
  isWanted: (name: string) => boolean,
): Promise<PackagePart[]> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const archive = await fromBufferPromise(buffer, { decodeStrings: false });
  const wanted: Entry[] = [];
  for await (const entry of archive.eachEntry()) if (isWanted(nameOf(entry))) wanted.push(entry);
  // Reading fails where an entry is larger than it says.
  const unpackedBytes = wanted.reduce((total, { uncompressedSize }) => total + uncompressedSize, 0);
  if (unpackedBytes > MAX_UNPACKED_BYTES) {
    throw new Error(`The document's text unpacks to more than ${MAX_UNPACKED_BYTES / BYTES_PER_MIB} MiB`);
  }
  const parts: PackagePart[] = [];
  for (const entry of wanted) {
    if (entry.isEncrypted()) throw new Error("The document is protected by a password");
    parts.push({ name: nameOf(entry), xml: await text(await archive.openReadStreamPromise(entry)) });
  }
  return parts;
}

const nameOf = ({ fileNameRaw }: Entry): string => fileNameRaw.toString("utf8");
