import { readFileSync } from "node:fs";
import { parseRecord } from "../../../../../shared/values.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { FailedQuery } from "../collectors/failed-query.ts";
import { redactDiagnosticString } from "../redaction/redact-diagnostics.ts";
import { type BundleLogFile, MAX_LOG_FILE_BYTES } from "./bundle-log-file.ts";

export interface LoggedError {
  readonly timestamp: string;
  readonly level: string;
  readonly message: string;
  readonly source: string;
}

export interface ErrorSummary {
  readonly totalErrorCount: number;
  readonly totalWarnCount: number;
  readonly recentErrors: readonly LoggedError[];
  readonly filesScanned: number;
  readonly linesSkipped: number;
  readonly collectedAt: string;
}

const MAX_ENTRIES = 200;
const COUNTED_LEVELS: ReadonlyMap<string, "error" | "warn"> = new Map([
  ["error", "error"],
  ["warn", "warn"],
  ["warning", "warn"],
]);

/** What went wrong according to these logs. */
export function summarizeLogs(logFiles: readonly BundleLogFile[]): {
  readonly record: ErrorSummary;
  readonly failures: readonly FailedQuery[];
} {
  const failures: FailedQuery[] = [];
  const kept: LoggedError[] = [];
  const counts = { error: 0, warn: 0, files: 0, skipped: 0 };
  for (const { name, path, originalSizeBytes, wasTailed } of logFiles) {
    if (!wasTailed && originalSizeBytes > MAX_LOG_FILE_BYTES) continue;
    const log = read(path, failures);
    if (log === undefined) continue;
    counts.files += 1;
    for (const line of log.split("\n")) {
      if (line.trim() === "") continue;
      const entry = parseEntry(line, name);
      const kind = entry ? COUNTED_LEVELS.get(entry.level) : "skipped";
      if (!kind) continue;
      counts[kind] += 1;
      if (entry && kept.length < MAX_ENTRIES) kept.push(entry);
    }
  }
  const record = {
    totalErrorCount: counts.error,
    totalWarnCount: counts.warn,
    recentErrors: kept.sort((a, b) => (a.timestamp < b.timestamp ? 1 : a.timestamp > b.timestamp ? -1 : 0)),
    filesScanned: counts.files,
    linesSkipped: counts.skipped,
    collectedAt: new Date().toISOString(),
  };
  return { record, failures };
}

function read(path: string, failures: FailedQuery[]): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch (error) {
    failures.push({ message: "Failed to read log file for error summary", error: messageOf(error) });
    return undefined;
  }
}

function parseEntry(line: string, source: string): LoggedError | undefined {
  const record = parseRecord(line);
  if (!record) return undefined;
  return {
    timestamp: String(record.timestamp ?? ""),
    level: String(record.level ?? record.severityText ?? "").toLowerCase(),
    message: redactDiagnosticString(String(record.message ?? record.body ?? "")),
    source,
  };
}
