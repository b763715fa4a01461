import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { parseRecord } from "../../../../../shared/values.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { SOURCE_MANIFEST_FILENAME } from "../shared/source-archive-files.ts";
import { countFiles } from "./count-files.ts";
import { eventPackageDir, listEventSequences } from "./event-folders.ts";
import { isCommittedEvent } from "./is-committed-event.ts";
import { type SourceManifest, SourceManifestContentSchema } from "./source-manifest.ts";

/**
 * Whether the newest archive of a datastore's source has lost something that an import can bring again. Who imports by hand may do so to complete it:
 * then it also counts what never could be archived. That must not make every scheduled import write a package.
 */
export async function hasLostArchive(
  datastoreDir: string,
  { isByHand }: { readonly isByHand: boolean },
): Promise<boolean> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (!(await isCommittedEvent(datastoreDir, sequence))) continue;
    const folder = eventPackageDir(datastoreDir, sequence);
    const metadata = await readRecord(folder, "metadata.json");
    // An event that was undone for good has given up its archive.
    if (metadata?.dataArchivePruned) continue;
    const dataDir = join(folder, "data");
    // Every package has one.
    if (!(await pathExists(dataDir))) return true;
    const { data: manifest } = SourceManifestContentSchema.safeParse(
      await readRecord(dataDir, SOURCE_MANIFEST_FILENAME),
    );
    if (manifest) return isIncomplete(dataDir, manifest, isByHand);
    // To parse a datastore anew takes no source.
    if (isByHand && metadata?.importType !== "reparse") return true;
  }
  return isByHand;
}

/** Whether the archive itself has lost something. */
export async function isIncomplete(
  dataDir: string,
  { archive }: SourceManifest,
  isByHand: boolean,
): Promise<boolean> {
  const { directory, file, totalSizeBytes } = archive;
  const files = archive.files ?? (file ? [file] : []);
  if (directory) return (await countFiles(join(dataDir, directory.name))) < directory.fileCount;
  const isPresent = await Promise.all(files.map(({ name }) => pathExists(join(dataDir, name))));
  const present = files.filter((_, index) => isPresent[index]);
  // The manifest names all files of the source, but adds up only those that were copied.
  const presentBytes = present.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  return presentBytes < totalSizeBytes || (isByHand && present.length < files.length);
}

async function readRecord(folder: string, name: string) {
  return parseRecord(await readFile(join(folder, name), "utf8").catch(() => undefined));
}
