/*
 * Goes back through a datastore's event folders to the last one with a valid source manifest, and
 * checks that one's files only.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { parseRecord } from "../../../libs/parse-record.ts";
import { eventFolder, listEventSequences } from "../packages/event-folders.ts";
import { findMissingArchiveFiles } from "../packages/find-missing-archive-files.ts";
import { SourceManifestContentSchema } from "../packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../shared/source-archive-files.ts";

/** Whether something is missing that the newest archive of a datastore's source claims to hold. */
export async function hasIncompleteArchive(datastoreDir: string): Promise<boolean> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    const dataDir = join(eventFolder(datastoreDir, sequence), "data");
    // An unreadable file counts as no manifest, and the search goes on in the event before it.
    const text = await readFile(join(dataDir, SOURCE_MANIFEST_FILENAME), "utf8").catch(() => undefined);
    const { data: manifest } = SourceManifestContentSchema.safeParse(parseRecord(text));
    if (manifest) return (await findMissingArchiveFiles(dataDir, manifest)).length > 0;
  }
  // Without any manifest nothing is claimed, so nothing can be missing.
  return false;
}
