import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import { findUnpackagedRun } from "../../../features/import-v2/packages/owed-package.ts";
import {
  countNoticeableChanges,
  IS_NOTICEABLE,
} from "../../../features/import-v2/pipeline/noticeable-changes.ts";
import { describeChange } from "../review/read-changes.ts";
import type { RewindPreview } from "../review/review-records.ts";
import { BRIEF } from "../review/shorten-parts.ts";
import { measureDeletions } from "./mass-deletion-consent.ts";
import { type ComparedState, compareWithPresent } from "./run-rewind-pipeline.ts";

const EXAMPLES = 20;

const SELECT_EXAMPLES = `
  SELECT diff.source_uid AS sourceUid, coalesce(new.content, old.content) AS content, diff.diff_type, diff.changes,
    coalesce(new.metadata, old.metadata) AS metadata
  FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
  LEFT JOIN new_state AS new ON new.source_uid = diff.source_uid
  LEFT JOIN previous_state AS old ON old.source_uid = diff.source_uid
  WHERE diff.diff_type = ? AND trim(coalesce(new.content, old.content)) <> ''
    AND (diff.diff_type <> 'modified' OR ${IS_NOTICEABLE})
  LIMIT ${EXAMPLES}`;

/** Says what would come back, change and go if the datastore were taken back to this state. */
export async function describePlannedRewind(state: ComparedState): Promise<RewindPreview> {
  const { added, deleted } = (await compareWithPresent(state)).diff.stats;
  const { previousCount, cascadeInclusiveCount, isWipeScale } = await measureDeletions(state);
  const { tempDb } = state;
  const { blocks: changed } = countNoticeableChanges(tempDb);
  return {
    returning: { count: added, examples: listExamples(tempDb, "added") },
    changing: { count: changed, examples: listExamples(tempDb, "modified") },
    leaving: { count: cascadeInclusiveCount, examples: listExamples(tempDb, "deleted") },
    blockCount: previousCount,
    needsConsent: deleted > 0 && isWipeScale,
    isPresentKept: findUnpackagedRun(state.dbClient.db, state.datastoreId) === undefined,
  };
}

const listExamples = (tempDb: TempDatabase, diffType: string) =>
  tempDb.all<DiffRecord>(SELECT_EXAMPLES, diffType).flatMap((record) => {
    const change = describeChange(record, BRIEF);
    return change ? [change.parts] : [];
  });
