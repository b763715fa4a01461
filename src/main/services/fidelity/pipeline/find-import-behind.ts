import { join } from "node:path";
import { z } from "zod";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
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
 * The import that has left what a rebuilt vault holds of a source: nothing but parsing texts anew may have come after it.
 * Nothing for a source that had gone back, since its packages don't tell to which import.
 */
export async function findImportBehind(
  vaultPath: string,
  { datastoreGuid, eventSequence: origin }: Origin,
): Promise<ImportBehind | undefined> {
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  for (const eventSequence of (await listEventSequences(datastoreDir)).toReversed()) {
    const metadata = eventSequence <= origin && (await readEventMetadata(datastoreDir, eventSequence));
    if (!metadata || metadata.importType === "reparse") continue;
    const { importId, datasourceName } = PackageSchema.parse(metadata);
    if (datasourceName === "rewind") return undefined;
    const eventPackagePath = buildEventMetadataPath(datastoreGuid, eventSequence);
    return { importId, datasourceName, eventSequence, eventPackagePath };
  }
  return undefined;
}
