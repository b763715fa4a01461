/*
 * Hashes a found file afresh, imports it into its existing datastore and, once that has succeeded,
 * records the hash as the imported content. The caller gets the import id as soon as the import is
 * accepted. The finding's apply status isn't touched here.
 */
import type { DiscoveryFinding } from "../../../../../shared/source-discovery/discovery-report.ts";
import { getExportFileThreads } from "../../../features/import-v2/archives/export-file-threads.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ApplyContext } from "./apply-context.ts";
import { toImportInput } from "./apply-discovery-selection.ts";

type UpdateContext = Pick<
  ApplyContext,
  "vaultId" | "ledger" | "logger" | "now" | "boundary" | "resolveDatastore"
>;

/** Updates the datastore that a found file is in, whichever way it got there. The next scan knows by which content. */
export async function updateFoundFile(
  context: UpdateContext,
  finding: DiscoveryFinding,
): Promise<{ readonly importId: string }> {
  const { source_path: sourcePath, datasource, target_datastore_guid: guid } = finding;
  const { vaultId, ledger, logger, boundary } = context;
  const target = guid && (await context.resolveDatastore(guid));
  // Covers a finding without a target as well as one whose datastore can't be resolved. Nothing is
  // hashed or dispatched then.
  if (!target) throw new Error(`Source discovery: target datastore ${guid} no longer exists`);
  // Not what the scan has seen: it may have changed since.
  const { contentSha256 } = await getExportFileThreads().run("hashFile", sourcePath);
  const input = toImportInput(context, finding, target.name, target);
  return boundary.dispatchAndAwaitTerminal(input, async ({ importId, success }) => {
    // The provenance stays as it was, so content that never arrived isn't noted as imported.
    if (!success) return;
    try {
      await ledger.finalizeImportedProvenance(vaultId, {
        sourcePath,
        datasource,
        contentSha256,
        datastoreGuid: target.guid,
        importedSha256: contentSha256,
        importedAtMs: context.now(),
      });
    } catch (error) {
      // The import itself has succeeded, and its caller has long had its answer, so the error can
      // only be logged.
      const details = { importId, error: messageOf(error) };
      logger.error("Source discovery: an update was not noted", details);
    }
  });
}
