import type {
  DetectionConfidence,
  FindingMatch,
  FindingState,
} from "../../../../../shared/source-discovery/discovery-report.ts";
import type { WalkOptions } from "../../../features/import-v2/plugins/filesystem/walk/walk.ts";
import type { WalkedEntry } from "../../../features/import-v2/plugins/filesystem/walk/walked-entry.ts";
import type { KnownFile } from "../store/discovery-rows.ts";
import type { SourceDiscoveryStore } from "../store/source-discovery-store.ts";
import type { DetectedSource } from "./detect-source.ts";
import type { SourceProbeResult } from "./probe-source-change.ts";
import type { ScanGrantReader } from "./scan-grant-reader.ts";

export interface DiscoveryScanOptions {
  readonly maxDepth?: number | undefined;
  /** Of the files that an importer may read, so many are examined. */
  readonly maxEntries?: number | undefined;
  readonly maxFindings?: number | undefined;
  /** Counted in examined files. */
  readonly progressEvery?: number | undefined;
  readonly excludes?: readonly string[] | undefined;
}

export interface SourceToResolve {
  readonly sourcePath: string;
  readonly contentSha256: string;
  readonly sizeBytes: number;
  /** Unix time in milliseconds. */
  readonly modifiedAt: number;
  readonly datasource: string;
  readonly confidence: DetectionConfidence;
}

export interface FindingResolution {
  readonly state: FindingState;
  readonly matchMethod: FindingMatch;
  readonly confidence: DetectionConfidence;
  readonly targetDatastoreGuid?: string;
  readonly targetDatastoreName?: string;
}

/** What a scan asks and tells of the vault. */
export interface ScanConfidant {
  readonly ledger: Pick<
    SourceDiscoveryStore,
    "getProvenanceFastPath" | "upsertFinding" | "upsertProvenance" | "updateScanProgress"
  >;
  resolve(source: SourceToResolve): Promise<FindingResolution>;
  emit(eventName: string, payload: object): void;
  onPermissionDenied?(): void;
}

export interface ScanTask {
  readonly scanId: number;
  readonly vaultId: string;
  readonly roots: readonly string[];
  /** Files that the vault has already, and folders of such files. Some may be gone. */
  readonly knownPaths: readonly string[];
  readonly options?: DiscoveryScanOptions | undefined;
}

export interface DiscoveryScanRun extends ScanTask, ScanConfidant {
  readonly reader: ScanGrantReader;
  readonly cancelToken: { readonly cancelled: boolean };
  readonly walk: (root: string, options: WalkOptions) => AsyncIterable<WalkedEntry>;
  readonly probe: (
    path: string,
    reader: ScanGrantReader,
    prior: KnownFile | undefined,
    isWanted: (headBytes: Uint8Array) => boolean,
  ) => Promise<SourceProbeResult>;
  readonly detect: (fileName: string, headBytes?: Uint8Array) => DetectedSource | undefined;
}

export interface DiscoveryScanResult {
  readonly scannedCount: number;
  readonly foundCount: number;
  readonly cancelled: boolean;
  readonly permissionDeniedCount: number;
  /** Set when there was more to find. */
  readonly cappedAt?: number;
}
