import type { DetectionConfidence } from "../../../../../shared/source-discovery/discovery-report.ts";
import {
  RECORD_SET_CANDIDATE_EXTENSIONS,
  sniffRecordSet,
} from "../../../features/import-v2/plugins/filesystem/classification/sniff-record-set.ts";

export interface DetectedSource {
  readonly datasource: string;
  readonly confidence: DetectionConfidence;
}

export const CANDIDATE_EXTENSIONS = RECORD_SET_CANDIDATE_EXTENSIONS;

/** Which importer reads a file. Without its first bytes, its name has to do. */
export function detectSource(fileName: string, headBytes?: Uint8Array): DetectedSource | undefined {
  const detected = sniffRecordSet(fileName, headBytes);
  // Most programs keep databases, and a computer is full of them.
  if (detected?.datasource === "apple-notes" && !/notestore/i.test(fileName)) return undefined;
  return detected;
}
