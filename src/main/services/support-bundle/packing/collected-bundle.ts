import type { MissingBundleFile } from "../../../../../shared/support-bundle/support-bundle.ts";
import type { DiagnosticFile } from "../collectors/collect-diagnostic-files.ts";
import type { BundleLogFile } from "../logs/bundle-log-file.ts";
import type { SystemInfo } from "./describe-system.ts";

export interface CollectedBundle {
  readonly zipPath: string;
  /** As in the file's name. */
  readonly timestamp: string;
  readonly bundleFileName: string;
  readonly screenshot: Uint8Array | undefined;
  readonly systemInfo: SystemInfo;
  readonly logFiles: readonly BundleLogFile[];
  readonly diagnosticFiles: readonly DiagnosticFile[];
  readonly missing: readonly MissingBundleFile[];
}
