import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WalkOptions, WalkWarning } from "../../../features/import-v2/plugins/filesystem/walk/walk.ts";
import type { WalkedEntry } from "../../../features/import-v2/plugins/filesystem/walk/walked-entry.ts";
import { CANDIDATE_EXTENSIONS } from "./detect-source.ts";
import type { DiscoveryScanResult, DiscoveryScanRun } from "./discovery-scan-run.ts";
import { examineCandidateFile } from "./examine-candidate-file.ts";
import type { ScanGrantReader } from "./scan-grant-reader.ts";

const DEFAULT_MAX_DEPTH = 24;
const DEFAULT_MAX_ENTRIES = 50_000;
const DEFAULT_MAX_FINDINGS = 5_000;
const DEFAULT_PROGRESS_EVERY = 50;

/** Where programs keep what is theirs, and where developers keep what others wrote. */
const DISCOVERY_EXCLUDES: readonly string[] = [
  "AppData",
  "Application Data",
  "site-packages",
  "Library/Application Support/**",
  "Library/Caches/**",
  "Library/Containers/**",
  "Library/Group Containers/**",
];

const logger = OTelLoggerFactory.getLogger("kestrune.features.source-discovery");

/** Looks through folders for files that an importer can read. What it has found stays, however it ends. */
export async function runDiscoveryScan(run: DiscoveryScanRun): Promise<DiscoveryScanResult> {
  const { scanId, vaultId, roots, cancelToken } = run;
  const {
    maxDepth = DEFAULT_MAX_DEPTH,
    maxEntries = DEFAULT_MAX_ENTRIES,
    maxFindings = DEFAULT_MAX_FINDINGS,
    progressEvery = DEFAULT_PROGRESS_EVERY,
    excludes = [],
  } = run.options ?? {};
  const seenHashes = new Set<string>();
  let scannedCount = 0;
  let foundCount = 0;
  let permissionDeniedCount = 0;
  let cappedAt: number | undefined;
  const onWarning = ({ reason }: WalkWarning) => {
    if (reason !== "eacces" && reason !== "eperm") return;
    permissionDeniedCount += 1;
    run.onPermissionDenied?.();
  };
  const tellProgress = () => run.ledger.updateScanProgress(vaultId, scanId, { scannedCount, foundCount });
  const walkOptions = {
    maxDepth,
    userExcludes: [...DISCOVERY_EXCLUDES, ...excludes],
    onWarning,
    // Only what an importer may read is worth a look inside.
    hashSizeThresholdBytes: null,
    skipHeadBytes: true,
    onlyExtensions: CANDIDATE_EXTENSIONS,
    followRootLink: true,
  };

  const examine = async (entry: Pick<WalkedEntry, "absolutePath">) => {
    scannedCount += 1;
    const canFlush = foundCount < maxFindings;
    if (await examineCandidateFile({ ...run, entry, seenHashes, canFlush })) foundCount += 1;
    else if (!canFlush && cappedAt === undefined) {
      cappedAt = maxFindings;
      const message = "Scan hit the per-scan finding soft cap; further findings dropped";
      logger.warn(message, { scanId, maxFindings });
    }
    if (scannedCount % progressEvery === 0) await tellProgress();
  };

  const examined = new Set<string>();
  const examineAll = async (root: string, options: WalkOptions) => {
    for await (const entry of run.walk(root, options)) {
      if (cancelToken.cancelled) break;
      if (scannedCount >= maxEntries) {
        logger.warn("Scan hit the per-scan entry ceiling; stopping walk", { scanId, maxEntries });
        break;
      }
      if (entry.kind !== "file" || !CANDIDATE_EXTENSIONS.has(entry.extension ?? "")) continue;
      if (examined.has(entry.absolutePath)) continue;
      examined.add(entry.absolutePath);
      await examine(entry);
    }
  };
  // Of equal files, the first one is told.
  const knownOptions = { ...walkOptions, followRootLink: false, onWarning: () => undefined };
  for (const path of run.knownPaths) {
    if (cancelToken.cancelled || scannedCount >= maxEntries) break;
    if (isThere(path, run.reader)) await examineAll(path, knownOptions);
  }
  for (const root of roots) {
    if (cancelToken.cancelled) break;
    await examineAll(root, walkOptions);
  }
  await tellProgress();
  const { cancelled } = cancelToken;
  return {
    scannedCount,
    foundCount,
    cancelled,
    permissionDeniedCount,
    ...(cappedAt !== undefined && { cappedAt }),
  };
}

/** In one of the folders that are scanned. */
function isThere(path: string, reader: ScanGrantReader): boolean {
  try {
    reader.stat(path);
    return true;
  } catch {
    return false;
  }
}
