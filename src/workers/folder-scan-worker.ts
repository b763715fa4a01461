import {
  type PreScanOptions,
  type PreScanResult,
  preScan,
} from "../main/features/import-v2/plugins/filesystem/pre-scan/pre-scan.ts";

export interface FolderScanTask {
  readonly rootPath: string;
  readonly options: Omit<PreScanOptions, "cancellationToken">;
}

/** Counts what a folder holds that somebody may want to import. */
export default function folderScanWorker({ rootPath, options }: FolderScanTask): Promise<PreScanResult> {
  return preScan(rootPath, options);
}
