import { join } from "node:path";
import { ResourceResolver } from "../../../features/import-v2/packages/resource-resolver.ts";
import { buildDatastorePath } from "../../../filesystem/paths/event-package-paths.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

/** Tells where the files lie that the exported datastore has stored, by their names. */
export function createStoredFileFinder({ executionContext, input, logger }: ExportStageContext) {
  const { datastoreId: datastoreGuid } = input;
  const datastoreDir = join(executionContext.vaultPath, buildDatastorePath(datastoreGuid));
  const resolver = new ResourceResolver(logger);
  return async (filename: string): Promise<string> => {
    const found = await resolver.resolve({ datastoreDir, datastoreGuid, filename });
    if (!found) throw new Error("The vault doesn't have the file");
    return found.absolutePath;
  };
}
