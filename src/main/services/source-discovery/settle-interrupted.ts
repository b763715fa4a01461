import type { FindingContext } from "./apply/apply-context.ts";
import { handleFindingImportTerminal } from "./apply/handle-finding-import-terminal.ts";
import type { SourceDiscoveryStore } from "./store/source-discovery-store.ts";

interface InterruptedParts extends Omit<FindingContext, "scanId" | "ledger"> {
  readonly ledger: SourceDiscoveryStore;
  isDatastoreActive(guid: string): Promise<boolean>;
}

/** Tells the truth about scans and imports that an end of the application has cut off. */
export async function settleInterrupted({ isDatastoreActive, ...parts }: InterruptedParts): Promise<void> {
  const { vaultId, ledger } = parts;
  await ledger.failInterruptedScans(vaultId);
  for (const finding of await ledger.getUnsettledFindings(vaultId)) {
    const { apply_import_id: importId, scan_id: scanId } = finding;
    // A new datastore bears the id of its import. That the one to update is there proves nothing.
    const isImported = importId !== null && (await isDatastoreActive(importId));
    const end = isImported
      ? { success: true, datastoreGuid: importId }
      : { success: false, reason: "interrupted" };
    await handleFindingImportTerminal({ ...parts, scanId }, finding, end);
  }
}
