import { FINDING_ADDED_EVENT } from "../../../../../shared/channels/source-discovery.ts";
import type { WalkedEntry } from "../../../features/import-v2/plugins/filesystem/walk/walked-entry.ts";
import { normalizeSourceUri } from "../../datastore/normalize-source-uri.ts";
import { toColumns } from "../store/discovery-rows.ts";
import type { DiscoveryScanRun } from "./discovery-scan-run.ts";

export interface CandidateFile
  extends Pick<
    DiscoveryScanRun,
    "scanId" | "vaultId" | "reader" | "probe" | "detect" | "resolve" | "ledger" | "emit"
  > {
  readonly entry: Pick<WalkedEntry, "absolutePath">;
  readonly seenHashes: Set<string>;
  /** Whether there is room for another finding. */
  readonly canFlush: boolean;
}

/** Whether the file became a finding. Of several with the same content only the first does. */
export async function examineCandidateFile({
  entry: { absolutePath },
  scanId,
  vaultId,
  seenHashes,
  canFlush,
  ...run
}: CandidateFile): Promise<boolean> {
  const sourcePath = normalizeSourceUri(absolutePath);
  const fileName = absolutePath.split(/[/\\]/).findLast(Boolean) ?? absolutePath;
  const prior = await run.ledger.getProvenanceFastPath(vaultId, sourcePath);
  const isWanted = (headBytes: Uint8Array) => run.detect(fileName, headBytes) !== undefined;
  const probed = await run.probe(absolutePath, run.reader, prior ?? undefined, isWanted);
  const { status, sha256: contentSha256, size, mtimeMs } = probed;
  if (status === "missing" || status === "unreadable" || !contentSha256) return false;
  const detected = run.detect(fileName, probed.headBytes);
  if (!detected || seenHashes.has(contentSha256)) return false;
  seenHashes.add(contentSha256);
  if (!canFlush) return false;
  const { datasource, confidence } = detected;
  const resolution = await run.resolve({
    sourcePath,
    contentSha256,
    sizeBytes: size,
    modifiedAt: mtimeMs,
    datasource,
    confidence,
  });
  const seen = {
    source_path: sourcePath,
    datasource,
    content_sha256: contentSha256,
    size_bytes: size,
    mtime_ms: mtimeMs,
  };
  await run.ledger.upsertFinding(vaultId, { ...seen, scan_id: scanId, ...toColumns(resolution) });
  const now = Date.now();
  await run.ledger.upsertProvenance(vaultId, {
    ...seen,
    detection_confidence: confidence,
    first_seen_ms: now,
    last_seen_ms: now,
  });
  const { state } = resolution;
  run.emit(FINDING_ADDED_EVENT, { scanId, sourcePath, datasource, state, confidence: resolution.confidence });
  return true;
}
