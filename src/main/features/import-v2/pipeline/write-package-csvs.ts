import { join } from "node:path";
import { CsvError } from "csv-parse";
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import { eventPackageDir } from "../packages/event-folders.ts";
import { BLOCKS_CSV_FILENAME, type EventPackage } from "../packages/event-package.ts";
import { type EventPackageCsvs, streamEventPackageCsvs } from "../packages/event-package-csvs.ts";
import { hasWholeSnapshot } from "../packages/examine-snapshot.ts";
import { listWholePackages } from "../packages/newest-package.ts";
import { withChangesSincePackage } from "../packages/with-changes-since-package.ts";
import { countNoticeableChanges } from "./noticeable-changes.ts";

type Activity = Partial<ImportStatistics["activity"]>;

export interface PackageCsvs extends EventPackageCsvs {
  /** What changed since the older package, when that is more than the import found in the vault. */
  readonly sincePackage?: { readonly activity: Activity; readonly entries: EntryChanges };
}

const COUNT_CHANGES = `
  SELECT diff.diff_type AS type, COUNT(*) AS blocks,
    TOTAL(iif(diff.diff_type = 'deleted', old.container, new.container) IS NULL) AS roots
  FROM diff_result AS diff
  LEFT JOIN new_state AS new ON new.source_uid = diff.source_uid
  LEFT JOIN previous_state AS old ON old.source_uid = diff.source_uid
  GROUP BY diff.diff_type`;

/** Writes the blocks of a package. Its changes lead from the newest package to this one, whatever happened between. */
export async function writePackageCsvs(
  context: PipelineContext,
  { csvPath, diffCsvPath }: EventPackage,
  { datastoreDir, isOlderOwed }: { readonly datastoreDir: string; readonly isOlderOwed: boolean },
): Promise<PackageCsvs> {
  const expectedBlocks = await context.tempDb.getNewStateCount();
  const write = (predecessor?: number) =>
    streamEventPackageCsvs(csvPath, diffCsvPath, context, expectedBlocks, false, predecessor);
  if (!isOlderOwed) return write();
  const writeSince = (predecessor: number, blocksCsvPath?: string) =>
    withChangesSincePackage(blocksCsvPath, context, async () => ({
      ...(await write(predecessor)),
      sincePackage: countChanges(context),
    }));
  for await (const sequence of listWholePackages(datastoreDir)) {
    if (!(await hasWholeSnapshot(datastoreDir, sequence))) continue;
    try {
      return await writeSince(sequence, join(eventPackageDir(datastoreDir, sequence), BLOCKS_CSV_FILENAME));
    } catch (error) {
      if (!(error instanceof CsvError)) throw error;
      const message = "An event package is damaged; changes are counted from an older one";
      context.logger.warn(message, { datastoreDir, sequence, error: error.message });
    }
  }
  return writeSince(0);
}

function countChanges(context: PipelineContext) {
  const rows = context.tempDb.all<{ type: DiffType; blocks: number; roots: number }>(COUNT_CHANGES);
  const countOf = (type: DiffType) => rows.find((row) => row.type === type) ?? { blocks: 0, roots: 0 };
  const added = countOf("added");
  const deleted = countOf("deleted");
  const unchanged = countOf("unchanged");
  const modified = countOf("modified");
  const noticeable = countNoticeableChanges(context);
  const blocksTouched = modified.blocks - noticeable.blocks;
  const activity = {
    blocksAdded: added.blocks,
    blocksModified: noticeable.blocks,
    blocksDeleted: deleted.blocks,
    blocksUnchanged: unchanged.blocks + blocksTouched,
    blocksTouched,
    rootBlocksAdded: added.roots,
    rootBlocksModified: noticeable.roots,
    rootBlocksDeleted: deleted.roots,
    rootBlocksUnchanged: unchanged.roots + modified.roots - noticeable.roots,
  };
  return { activity, entries: noticeable.entries };
}
