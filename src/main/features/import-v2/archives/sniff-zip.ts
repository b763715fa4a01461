import { classifyZipEntries, type ZipClassification } from "../orchestration/classify-zip-entries.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import { nameOfEntry } from "./entry-name.ts";
import { listPackedFiles } from "./list-packed-files.ts";
import { readZipEntryText } from "./read-zip-entry-text.ts";

/** Enough to tell whose export it is. Some are larger than memory. */
const LOOKED_AT_BYTES = 4 * 1024 * 1024;

/** Finds out whose export an archive is. "empty" when nothing is in it. */
export async function sniffZip(zipPath: string): Promise<ZipClassification | "empty" | null> {
  const archive = await ZipArchive.open(zipPath);
  archive.close();
  const names = listPackedFiles(archive).map(nameOfEntry);
  if (names.length === 0) return "empty";
  return classifyZipEntries(names, async (name) => {
    const { parsePartialJson } = await import("ai");
    return (await parsePartialJson(await readZipEntryText(zipPath, name, LOOKED_AT_BYTES))).value;
  });
}
