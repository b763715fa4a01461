/*
 * Writes a finding's apply status to the ledger and tells listeners of the same change.
 */
import { SourceDiscoveryEvents } from "../../../../../shared/channels/source-discovery.ts";
import type { FindingApplyStatus } from "../../../../../shared/source-discovery/discovery-report.ts";
import type { FindingContext } from "./apply-context.ts";

export async function markFindingApplyStatus(
  { vaultId, scanId, ledger, emit }: FindingContext,
  findingId: number,
  applyStatus: FindingApplyStatus,
  extras: { readonly applyImportId?: string; readonly error?: string } = {},
): Promise<void> {
  // Stored first, so whoever reads the ledger on the event finds the new status, and a failed
  // write announces nothing.
  await ledger.setFindingApplyStatus(vaultId, findingId, applyStatus, extras);
  emit(SourceDiscoveryEvents.FINDING_UPDATED, { scanId, findingId, applyStatus, ...extras });
}
