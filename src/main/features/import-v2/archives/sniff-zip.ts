import { classifyZipEntries, type ZipClassification } from "../orchestration/classify-zip-entries.ts";
import { recogniseArchive } from "../recognition/recognise.ts";
import { ZipArchive } from "../shared/zip-archive.ts";
import { nameOfEntry } from "./entry-name.ts";
import { listPackedFiles } from "./list-packed-files.ts";
import { readZipEntryText } from "./read-zip-entry-text.ts";

/** Enough to tell whose export it is. Some are larger than memory. */
const LOOKED_AT_BYTES = 4 * 1024 * 1024;

/** Below it, an archive merely holds some files that could be imported: so does that of any program. */
const LEAST_CONFIDENCE = 60;

export type SniffedZip = Pick<ZipClassification, "pluginId"> | { readonly refusal: string };

/** Finds out whose export an archive is. "empty" when nothing is in it, and null when nobody can tell. */
export async function sniffZip(zipPath: string): Promise<SniffedZip | "empty" | null> {
  const archive = await ZipArchive.open(zipPath);
  archive.close();
  const names = listPackedFiles(archive).map(nameOfEntry);
  if (names.length === 0) return "empty";
  const recognised = await recogniseArchive(zipPath);
  if (recognised) return recognised;
  const classification = await classifyZipEntries(names, async (name) => {
    const { parsePartialJson } = await import("ai");
    return (await parsePartialJson(await readZipEntryText(zipPath, name, LOOKED_AT_BYTES))).value;
  });
  return classification && classification.confidence >= LEAST_CONFIDENCE ? classification : null;
}
