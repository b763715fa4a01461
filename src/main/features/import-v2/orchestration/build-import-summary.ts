import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";

interface FinishedImport {
  readonly importId: string;
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  readonly datasourceName: string;
  readonly isUpdate: boolean;
  readonly timestamp: number;
  readonly durationMs: number;
  readonly statistics?: Partial<ImportStatistics>;
}

/** What is worth keeping of a finished import. */
export function buildImportSummary({ statistics = {}, ...run }: FinishedImport) {
  const { datastore, activity, timing, resources } = statistics;
  const { rootBlockCount = 0, blockCount = 0, wordCount = 0, charCount = 0 } = datastore ?? {};
  const { blocksAdded = 0, blocksModified = 0, blocksDeleted = 0, blocksUnchanged = 0 } = activity ?? {};
  const seconds = run.durationMs / 1000;
  return {
    ...run,
    stats: {
      rootBlockCount,
      blockCount,
      wordCount,
      charCount,
      blocksAdded,
      blocksModified,
      blocksDeleted,
      blocksUnchanged,
    },
    timing: { totalDurationMs: timing?.totalDuration ?? 0, stages: { ...timing?.stages } },
    ...(resources && {
      resources: { total: resources.total, copied: resources.copied, deduplicated: resources.deduplicated },
    }),
    rate: { blocksPerSecond: seconds > 0 ? Math.round((blockCount / seconds) * 100) / 100 : 0 },
  };
}
