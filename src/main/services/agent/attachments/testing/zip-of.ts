import { buffer } from "node:stream/consumers";
import { ZipArchive } from "archiver";

/** An archive with these texts, in this order. */
export async function zipOf(texts: Readonly<Record<string, string>>): Promise<Buffer> {
  const archive = new ZipArchive();
  for (const [name, text] of Object.entries(texts)) archive.append(text, { name });
  const [bytes] = await Promise.all([buffer(archive), archive.finalize()]);
  return bytes;
}
