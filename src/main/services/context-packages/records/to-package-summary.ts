import { ContextPackageStatusSchema } from "../../../../../shared/context-packages/package-requests.ts";
import type { ContextPackageSummary } from "../../../../../shared/context-packages/package-results.ts";
import { SourceAccountingSchema } from "../../../../../shared/context-packages/source-inventory.ts";

/** A job with its package, if there is one yet. */
export interface SummaryRow {
  readonly job_id: string;
  readonly job_status: string;
  readonly progress_stage: string | null;
  readonly progress_percent: number;
  readonly error: string | null;
  readonly job_created_at: number;
  readonly job_updated_at: number;
  readonly package_id: string | null;
  readonly status: string | null;
  readonly source_accounting_json: string | null;
  readonly title: string | null;
  readonly created_at: number | null;
  readonly updated_at: number | null;
}

/** Fails where a stored status or accounting is none. */
export function toPackageSummary(row: SummaryRow, vaultId: string): ContextPackageSummary {
  const { package_id: packageId, progress_stage: progressStage, source_accounting_json: accounting } = row;
  return {
    jobId: row.job_id,
    ...(packageId !== null && { packageId }),
    vaultId,
    ...(row.title !== null && { title: row.title }),
    status: ContextPackageStatusSchema.parse(row.status ?? row.job_status),
    ...(progressStage !== null && { progressStage }),
    progressPercent: row.progress_percent,
    ...(accounting !== null && { sourceAccounting: SourceAccountingSchema.parse(JSON.parse(accounting)) }),
    createdAt: new Date(row.created_at ?? row.job_created_at).toISOString(),
    updatedAt: new Date(row.updated_at ?? row.job_updated_at).toISOString(),
    ...(row.error !== null && { error: row.error }),
  };
}
