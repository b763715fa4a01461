import { readDbDiagnostics } from "./collectors/read-db-diagnostics.ts";
import { readImportHistory } from "./collectors/read-import-history.ts";
import { copyLog } from "./logs/copy-log.ts";
import { summarizeLogs } from "./logs/summarize-logs.ts";

/** What takes the longer the more the user has. */
export const BUNDLE_WORK = { copyLog, readDbDiagnostics, readImportHistory, summarizeLogs };

export type BundleWork = typeof BUNDLE_WORK;
