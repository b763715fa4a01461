/*
 * Has the slow readings done by runInThread and splits what comes back: the record goes to the
 * caller and the failures go to the log. The readers get no logger, which is why they send their
 * failures along as plain messages. If a reading fails as a whole, the promise rejects and the
 * caller has to deal with it.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { BundleLogFile } from "../logs/bundle-log-file.ts";
import type { ErrorSummary } from "../logs/summarize-logs.ts";
import { runInThread } from "../run-in-thread.ts";
import type { FailedQuery } from "./failed-query.ts";
import type { DbDiagnostics } from "./read-db-diagnostics.ts";
import type { ImportHistory } from "./read-import-history.ts";

/**
 * Record is a type parameter here and in takeRecord, where it hides TypeScript's own Record.
 */
interface Reading<Record> {
  readonly record: Record;
  readonly failures: readonly FailedQuery[];
}

/** What state a vault's database is in. */
export async function collectDbDiagnostics(dbPath: string, logger: NamedLogger): Promise<DbDiagnostics> {
  return takeRecord(await runInThread("readDbDiagnostics", dbPath), logger);
}

/** The newest imports into a vault. */
export async function collectImportHistory(dbPath: string, logger: NamedLogger): Promise<ImportHistory> {
  return takeRecord(await runInThread("readImportHistory", dbPath), logger);
}

/** The errors and warnings of these logs. */
export async function summarizeLogErrors(
  logFiles: readonly BundleLogFile[],
  logger: NamedLogger,
): Promise<ErrorSummary> {
  return takeRecord(await runInThread("summarizeLogs", logFiles), logger);
}

/**
 * A record with failures still counts. A failed datastore query, for example, leaves an empty list
 * in it and one debug line here.
 */
function takeRecord<Record>({ record, failures }: Reading<Record>, logger: NamedLogger): Record {
  for (const { message, error } of failures) logger.debug(message, { error });
  return record;
}
