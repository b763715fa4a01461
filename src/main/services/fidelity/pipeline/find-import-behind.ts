import { join } from "node:path";
import { z } from "zod";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { findRewindTarget } from "../../../features/import-v2/packages/history/former-events.ts";
import { buildEventMetadataPath } from "../../../filesystem/paths/event-package-paths.ts";

interface Origin {
  readonly datastoreGuid: string;
  /** The event from whose package the vault was rebuilt. */
  readonly eventSequence: number;
}

const PackageSchema = z.object({ importId: z.string(), datasourceName: z.string(), importType: z.string() });

interface ImportBehind extends Pick<z.infer<typeof PackageSchema>, "importId" | "datasourceName"> {
  readonly eventSequence: number;
  readonly eventPackagePath: string;
}

/**
 * The import that has left what a rebuilt vault holds of a source: nothing but parsing texts anew may have come after it, or
 * going back to it.
 */
export async function findImportBehind(
  vaultPath: string,
  { datastoreGuid, eventSequence: origin }: Origin,
): Promise<ImportBehind | undefined> {
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  let last = origin;
  for (const eventSequence of (await listEventSequences(datastoreDir)).toReversed()) {
    const metadata = eventSequence <= last && (await readEventMetadata(datastoreDir, eventSequence));
    if (!metadata || metadata.importType === "reparse") continue;
    const target = findRewindTarget(metadata);
    if (target !== undefined) {
      last = target;
      continue;
    }
    const { importId, datasourceName } = PackageSchema.parse(metadata);
    const eventPackagePath = buildEventMetadataPath(datastoreGuid, eventSequence);
    return { importId, datasourceName, eventSequence, eventPackagePath };
  }
  return undefined;
}
