import type { ContextPackageStatus } from "../../../../../shared/context-packages/package-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

export interface PackageReference {
  readonly packageId: string;
  readonly jobId: string;
  readonly manifestArtifactRef: string | null;
  readonly status: ContextPackageStatus;
}

export interface PackageIds {
  readonly packageId?: string | undefined;
  readonly jobId?: string | undefined;
}

const PACKAGE = `
  SELECT package_id AS packageId, job_id AS jobId, manifest_artifact_ref AS manifestArtifactRef, status
  FROM vault_context_package WHERE package_id = ifnull(?, package_id) AND job_id = ifnull(?, job_id)`;

/** Finds it by either id. A job that has only begun has no package yet. */
export function findPackage(
  vault: QueryConnection,
  { packageId, jobId }: PackageIds,
): PackageReference | undefined {
  if (!packageId && !jobId) return undefined;
  return vault.get<PackageReference>(PACKAGE, packageId ?? null, jobId ?? null);
}
