/*
 * Runs a fixed list of collectors one after another and turns what each gives into a named JSON
 * file for the support bundle. A collector that gives nothing, throws or takes too long costs only
 * its own file, and its name and reason are added to the list that the caller passed in. Whatever
 * does come back is redacted before it becomes text.
 */
import type { MissingBundleFile } from "../../../../../shared/support-bundle/support-bundle.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { BundleLogFile } from "../logs/bundle-log-file.ts";
import { redactDiagnosticObject } from "../redaction/redact-diagnostics.ts";
import { runVectorStoreSelfTest } from "../self-test/run-vector-store-self-test.ts";
import { collectDbDiagnostics, collectImportHistory, summarizeLogErrors } from "./collect-in-thread.ts";
import { collectRecentOperations } from "./collect-recent-operations.ts";
import { collectVaultMetadata, type VaultDiagnosticContext } from "./collect-vault-metadata.ts";

export interface DiagnosticFile {
  readonly name: string;
  readonly json: string;
}

export interface DiagnosticSources {
  readonly vault: VaultDiagnosticContext | undefined;
  readonly logFiles: readonly BundleLogFile[];
  readonly resolveUserSettings: () => Promise<PlainRecord | undefined>;
  readonly logger: NamedLogger;
}

interface Collector {
  readonly name: string;
  /**
   * Goes to the log when the collector throws or runs out of time. The bundle's list of missing
   * files gets the error's own message instead.
   */
  readonly warning: string;
  /** Why there may be nothing to collect. */
  readonly absence?: string;
  readonly collect: (sources: DiagnosticSources) => Promise<object | undefined>;
}

/** Whatever hangs is left out, so that the bundle still comes about. */
const TIMEOUT_MS = 20_000;
const NO_VAULT = "There is no open vault that can be read";

const COLLECTORS: readonly Collector[] = [
  {
    name: "vault-metadata.json",
    warning: "Vault metadata collection failed",
    absence: NO_VAULT,
    // Without a vault the && answers undefined, which the loop takes as nothing to collect and not
    // as an error. The other collectors that need a vault do the same.
    collect: async ({ vault }) => vault && collectVaultMetadata(vault),
  },
  {
    name: "db-diagnostics.json",
    warning: "Database diagnostics collection failed",
    absence: NO_VAULT,
    collect: async ({ vault, logger }) => vault && collectDbDiagnostics(vault.dbPath, logger),
  },
  {
    name: "settings-snapshot.json",
    warning: "Settings snapshot collection failed",
    absence: "None are stored",
    collect: ({ resolveUserSettings }) => resolveUserSettings(),
  },
  {
    name: "import-history.json",
    warning: "Import history collection failed",
    absence: NO_VAULT,
    collect: async ({ vault, logger }) => vault && collectImportHistory(vault.dbPath, logger),
  },
  {
    name: "recent-operations.json",
    warning: "Recent operations collection failed",
    collect: ({ logger }) => collectRecentOperations(logger),
  },
  {
    name: "lancedb-selftest.json",
    warning: "LanceDB self-test collection failed",
    collect: ({ logger }) => runVectorStoreSelfTest({ logger }),
  },
  {
    name: "error-summary.json",
    warning: "Error summary generation failed",
    // Reads the copies of the logs, so these must not be deleted before the collectors are done.
    collect: ({ logFiles, logger }) => summarizeLogErrors(logFiles, logger),
  },
];

/** As many of them as can be had, redacted. The others are noted down with the reason. */
export async function collectDiagnosticFiles(
  sources: DiagnosticSources,
  missing: MissingBundleFile[],
): Promise<DiagnosticFile[]> {
  const files: DiagnosticFile[] = [];
  // One at a time, so the limits add up: seven collectors that all hang take about 140 seconds.
  for (const { name, warning, absence = "", collect } of COLLECTORS) {
    try {
      // The collector is called within the try, so that one that throws before it returns a
      // promise is caught as well.
      const record = await withinTime(TIMEOUT_MS, "It took too long", collect(sources));
      // This covers the record as a whole, including strings that a collector has already redacted
      // itself. A new collector needs no redaction of its own to pass through it.
      if (record) files.push({ name, json: JSON.stringify(redactDiagnosticObject({ ...record }), null, 2) });
      else missing.push({ name, reason: absence });
    } catch (error) {
      sources.logger.warn(warning, { error: messageOf(error) });
      missing.push({ name, reason: messageOf(error) });
    }
  }
  sources.logger.info("Diagnostic data collected", { files: files.map(({ name }) => name) });
  return files;
}
