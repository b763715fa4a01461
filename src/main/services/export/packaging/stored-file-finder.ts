import { basename, join } from "node:path";
import { ResourceResolver } from "../../../features/import-v2/packages/resource-resolver.ts";
import { StoredAttachments } from "../../../features/import-v2/packages/stored-attachments.ts";
import { buildDatastorePath } from "../../../filesystem/paths/event-package-paths.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const FIND_IN_PLACE = "SELECT path FROM files_in_place WHERE name = ?";
const NOTE_UNREAD = "INSERT OR IGNORE INTO unread_files (uid) VALUES (?)";

/** Tells where the files of the exported datastore lie, by their names: in the vault, or where an import has left them. */
export function createStoredFileFinder({ executionContext, input, logger, tempDb }: ExportStageContext) {
  const { datastoreId: datastoreGuid } = input;
  const datastoreDir = join(executionContext.vaultPath, buildDatastorePath(datastoreGuid));
  const resolver = new ResourceResolver(logger);
  const stored = new StoredAttachments(datastoreDir);
  return async (filename: string): Promise<string> => {
    const [inPlace] = tempDb.execute<{ path: string }>(FIND_IN_PLACE, [filename]);
    if (inPlace) return inPlace.path;
    const found = await resolver.resolve({ datastoreDir, datastoreGuid, filename });
    if (!found) throw new Error("The vault doesn't have the file");
    // What is left of it, or what somebody has made of it, comes along all the same.
    if (!(await stored.includeFile(basename(found.absolutePath)))) tempDb.execute(NOTE_UNREAD, [filename]);
    return found.absolutePath;
  };
}
