import { messageOf } from "../../../libs/message-of.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import { nameOfEntry, normalizeEntryName } from "./entry-name.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

/** The text of one file of an archive, or no more than its first bytes. */
export async function readZipEntryText(
  zipPath: string,
  entryName: string,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<string> {
  const archive = await ZipArchive.open(zipPath);
  try {
    const wanted = normalizeEntryName(entryName);
    const entry = archive.entries.find((each) => nameOfEntry(each) === wanted);
    if (!entry) throw new ZipExtractionError(`Entry "${entryName}" not found in archive "${zipPath}"`);
    const chunks: Buffer[] = [];
    let byteCount = 0;
    for await (const chunk of archive.read(entry)) {
      chunks.push(chunk);
      byteCount += chunk.length;
      if (byteCount >= maxBytes) break;
    }
    return Buffer.concat(chunks).toString("utf8");
  } catch (error) {
    if (error instanceof ZipExtractionError) throw error;
    const message = `Failed to read entry "${entryName}" from "${zipPath}": ${messageOf(error)}`;
    throw new ZipExtractionError(message, { cause: error });
  } finally {
    archive.close();
  }
}
