import { classifyZipEntries } from "../orchestration/classify-zip-entries.ts";
import { type FoundImporter, findImporterOf } from "../recognition/find-importer-of.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import { nameOfEntry } from "./entry-name.ts";
import { listPackedFiles } from "./list-packed-files.ts";
import { readZipEntryText } from "./read-zip-entry-text.ts";

/** Enough to tell whose export it is, even if it begins with a long conversation. Some are larger than memory. */
const LOOKED_AT_BYTES = 4 * 1024 * 1024;

export type SniffedZip = FoundImporter | { readonly refusal: string };

/** Finds out whose export an archive is. "empty" when nothing is in it, and null when nobody can tell. */
export async function sniffZip(zipPath: string): Promise<SniffedZip | "empty" | null> {
  const archive = await ZipArchive.open(zipPath);
  archive.close();
  const names = listPackedFiles(archive).map(nameOfEntry);
  if (names.length === 0) return "empty";
  const found = await findImporterOf(zipPath);
  if (found) return found;
  return classifyZipEntries(names, async (name) => {
    const { parsePartialJson } = await import("ai");
    return (await parsePartialJson(await readZipEntryText(zipPath, name, LOOKED_AT_BYTES))).value;
  });
}
