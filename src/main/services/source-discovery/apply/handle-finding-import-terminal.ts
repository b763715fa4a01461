/*
 * Takes the end of an import and brings the finding to "done" or "failed". A success first records
 * which content of the file went into which datastore, and errors on the way are logged instead of
 * thrown, since this runs from an event callback.
 */
import type { DiscoveryFinding } from "../../../../../shared/source-discovery/discovery-report.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { FindingContext } from "./apply-context.ts";
import type { ImportTerminalResult } from "./dispatch-boundary.ts";
import { markFindingApplyStatus } from "./mark-finding-apply-status.ts";

/** Records how a finding's import has ended. Never fails. */
export async function handleFindingImportTerminal(
  context: FindingContext,
  finding: DiscoveryFinding,
  { success, datastoreGuid, reason }: Omit<ImportTerminalResult, "importId">,
): Promise<void> {
  const { _id: findingId, source_path: sourcePath, datasource, content_sha256: contentSha256 } = finding;
  try {
    // A success without a guid counts as a failure, because the provenance has to name a
    // datastore.
    if (!success || !datastoreGuid) {
      const error = success ? "Import completed without a datastore guid" : reason || "Import failed";
      await markFindingApplyStatus(context, findingId, "failed", { error });
      return;
    }
    // Comes before "done": if it throws, the finding isn't shown as finished without its
    // provenance.
    await context.ledger.finalizeImportedProvenance(context.vaultId, {
      sourcePath,
      datasource,
      datastoreGuid,
      ...(contentSha256 !== null && { contentSha256 }),
      importedSha256: contentSha256 ?? "",
      importedAtMs: context.now(),
    });
    await markFindingApplyStatus(context, findingId, "done");
  } catch (error) {
    context.logger.error("Source discovery: apply terminal handling failed", {
      scanId: context.scanId,
      findingId,
      error: messageOf(error),
    });
  }
}
