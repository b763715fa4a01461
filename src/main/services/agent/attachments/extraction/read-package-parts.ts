import { text } from "node:stream/consumers";
import { type Entry, fromBufferPromise } from "yauzl";
import { MAX_UNPACKED_BYTES, UnpackedSizeError } from "./max-unpacked-bytes.ts";

export interface PackagePart {
  readonly name: string;
  readonly xml: string;
}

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
  if (unpackedBytes > MAX_UNPACKED_BYTES) throw new UnpackedSizeError();
  const parts: PackagePart[] = [];
  for (const entry of wanted) {
    if (entry.isEncrypted()) throw new Error("The document is protected by a password");
    parts.push({ name: nameOf(entry), xml: await text(await archive.openReadStreamPromise(entry)) });
  }
  return parts;
}

const nameOf = ({ fileNameRaw }: Entry): string => fileNameRaw.toString("utf8");
