import { text } from "node:stream/consumers";
import { ZipArchive } from "../../../../features/import-v2/shared/zip-archive.ts";
import { MAX_UNPACKED_BYTES, UnpackedSizeError } from "./max-unpacked-bytes.ts";

export interface PackagePart {
  readonly name: string;
  readonly xml: string;
}

/** The parts of an Office document with such names, in the order in which it has them. */
export async function readPackageParts(bytes: Buffer, names: RegExp): Promise<PackagePart[]> {
  const archive = await ZipArchive.open(bytes);
  const wanted = archive.entries.filter(({ path }) => names.test(path));
  // Reading fails where an entry is larger than it says.
  const unpackedBytes = wanted.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  if (unpackedBytes > MAX_UNPACKED_BYTES) throw new UnpackedSizeError();
  const parts: PackagePart[] = [];
  for (const entry of wanted) parts.push({ name: entry.path, xml: await text(archive.read(entry)) });
  return parts;
}
