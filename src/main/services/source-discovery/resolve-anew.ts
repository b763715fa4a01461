import type { DiscoveryFinding } from "../../../../shared/source-discovery/discovery-report.ts";
import { type ResolveDeps, resolveFindingTarget } from "./resolve-finding-target.ts";
import { toColumns } from "./store/discovery-rows.ts";
import type { SourceDiscoveryStore } from "./store/source-discovery-store.ts";

/** Whether a finding says "new" because nothing was known of it, and not because somebody wants it so. */
const isUnknown = ({ state, match_method, target_datastore_guid, apply_status }: DiscoveryFinding): boolean =>
  state === "new" &&
  match_method === "none" &&
  target_datastore_guid === null &&
  (apply_status === "pending" || apply_status === "failed");

/** What was new to the vault may have come in since it was found. Gives the findings that are new no more. */
export async function resolveAnew(
  vaultId: string,
  findings: readonly DiscoveryFinding[],
  ledger: Pick<SourceDiscoveryStore, "upsertFinding">,
  createResolveDeps: () => Promise<ResolveDeps>,
): Promise<readonly DiscoveryFinding[]> {
  const unknown = findings.filter(isUnknown);
  if (unknown.length === 0) return [];
  const deps = {
    ...(await createResolveDeps()),
    // They tell what an earlier version has imported, which the scan knew already.
    readKeptFiles: async () => [],
  };
  const known: DiscoveryFinding[] = [];
  for (const finding of unknown) {
    const { scan_id, source_path, datasource, content_sha256, size_bytes, mtime_ms, confidence } = finding;
    const resolution = await resolveFindingTarget(
      {
        sourcePath: source_path,
        contentSha256: content_sha256 ?? "",
        sizeBytes: size_bytes,
        modifiedAt: mtime_ms,
        datasource,
        confidence,
      },
      deps,
    );
    if (resolution.state === "new") continue;
    const seen = { scan_id, source_path, datasource, content_sha256, size_bytes, mtime_ms };
    await ledger.upsertFinding(vaultId, { ...seen, ...toColumns(resolution) });
    known.push(finding);
  }
  return known;
}
