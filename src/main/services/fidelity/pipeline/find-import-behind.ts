import { join } from "node:path";
import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { buildEventMetadataPath } from "../../../filesystem/paths/event-package-paths.ts";
import { loadEvaluationReport } from "./load-evaluation-report.ts";

interface Origin {
  readonly vaultId: string;
  /** The vault's data folder. */
  readonly vaultPath: string;
  readonly datastoreGuid: string;
  /** The event from whose package the vault was rebuilt. */
  readonly eventSequence: number;
}

interface ImportBehind {
  readonly eventSequence: number;
  readonly eventPackagePath: string;
  readonly report: EvaluationReport;
}

/**
 * The import that has left what a rebuilt vault holds of a source: nothing but parsing texts anew may have come after it.
 * Nothing for a source that had gone back, since its packages don't tell to which import.
 */
export async function findImportBehind(origin: Origin): Promise<ImportBehind | undefined> {
  const { datastoreGuid, vaultPath } = origin;
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  for (const eventSequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (eventSequence > origin.eventSequence) continue;
    const metadata = await readEventMetadata(datastoreDir, eventSequence).catch(() => null);
    if (!metadata || metadata.importType === "reparse") continue;
    const report = await loadEvaluationReport({ ...origin, eventSequence });
    const eventPackagePath = buildEventMetadataPath(datastoreGuid, eventSequence);
    return report ? { eventSequence, eventPackagePath, report } : undefined;
  }
  return undefined;
}
