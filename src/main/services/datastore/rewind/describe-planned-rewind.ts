/*
 * Builds the preview of a rewind: how many entries would return, change and leave, with a few
 * examples of each, and whether consent is needed. The planned state is first compared with the
 * present one; the counts come from that comparison's context, the examples from queries on the
 * temporary database. Each row found is then turned into shortened text parts.
 */
import { isEntryOf } from "../../../database/vault/count-entries.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import { findUnpackagedRun } from "../../../features/import-v2/packages/owed-package.ts";
import {
  countNoticeableChanges,
  countRemovedEntries,
  IS_NOTICEABLE,
} from "../../../features/import-v2/pipeline/noticeable-changes.ts";
import { describeChange } from "../review/read-changes.ts";
import type { RewindPreview } from "../review/review-records.ts";
import { BRIEF } from "../review/shorten-parts.ts";
import { measureDeletions } from "./mass-deletion-consent.ts";
import { type ComparedState, compareWithPresent } from "./run-rewind-pipeline.ts";

/**
 * Limits each list of examples, not the counts: with 50 returning entries the count says 50 and at
 * most 20 are shown.
 */
const EXAMPLES = 20;

/**
 * Leaves out blank content and also NULL, since a comparison with NULL is not true in SQL.
 */
const HAS_TEXT = "trim(content) <> ''";

/** Entries that come or go with all that is in them. */
const selectEntries = (diffType: "added" | "deleted", table: string, datasourceName: string) => `
  SELECT source_uid AS sourceUid, content, metadata, '${diffType}' AS diff_type
  FROM (SELECT source_uid AS name FROM diff_result WHERE diff_type = '${diffType}')
  CROSS JOIN ${table} ON source_uid = name
  WHERE ${isEntryOf(datasourceName)} AND ${HAS_TEXT} LIMIT ${EXAMPLES}`;

/** Texts of entries that stay. */
const SELECT_CHANGED = `
  SELECT new.source_uid AS sourceUid, new.content, new.metadata, diff.diff_type, diff.changes
  FROM diff_result AS diff CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
  WHERE diff.diff_type = 'modified' AND ${HAS_TEXT} AND ${IS_NOTICEABLE}
  UNION ALL SELECT new.source_uid, new.content, new.metadata, diff.diff_type, '[]'
  FROM diff_result AS diff CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
  CROSS JOIN diff_result AS above ON above.source_uid = new.container
  WHERE diff.diff_type = 'added' AND above.diff_type <> 'added' AND new.is_entry = 0 AND ${HAS_TEXT}
  UNION ALL SELECT old.source_uid, old.content, old.metadata, diff.diff_type, '[]'
  FROM diff_result AS diff CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
  CROSS JOIN diff_result AS above ON above.source_uid = old.container
  WHERE diff.diff_type = 'deleted' AND above.diff_type <> 'deleted' AND old.is_entry = 0 AND ${HAS_TEXT}
  LIMIT ${EXAMPLES}`;

/** Says what would come back, change and go if the datastore were taken back to this state. */
export async function describePlannedRewind(state: ComparedState): Promise<RewindPreview> {
  // Has to come first, as the counts and the example queries below rest on its result.
  const { context, diff } = await compareWithPresent(state);
  const { added, modified, deleted } = diff.stats;
  const { isWipeScale } = await measureDeletions(state);
  const { tempDb } = state;
  const { datasourceName } = context.input;
  const { entries } = countNoticeableChanges(context);
  // Among the changes, an added or deleted block is shown only if its container is not itself
  // added or deleted: a new list with three new items on a page that stays gives one example, the
  // list. hasChanges goes by the raw diff, not by the noticeable counts. Consent needs both a
  // deletion and the scale of a wipe.
  return {
    returning: {
      count: entries.added,
      examples: listExamples(tempDb, datasourceName, selectEntries("added", "new_state", datasourceName)),
    },
    changing: {
      count: entries.changed,
      examples: entries.changed > 0 ? listExamples(tempDb, datasourceName, SELECT_CHANGED) : [],
    },
    leaving: {
      count: entries.removed,
      examples: listExamples(
        tempDb,
        datasourceName,
        selectEntries("deleted", "previous_state", datasourceName),
      ),
    },
    entryCount: countRemovedEntries(context).total,
    hasChanges: added + modified + deleted > 0,
    needsConsent: deleted > 0 && isWipeScale,
    isPresentKept: findUnpackagedRun(state.dbClient.db, state.datastoreId) === undefined,
  };
}

const listExamples = (tempDb: TempDatabase, datasourceName: string, sql: string) =>
  tempDb.all<DiffRecord>(sql).flatMap((record) => {
    // A record without a description is dropped, so there can be fewer examples than rows.
    const change = describeChange(record, { limits: BRIEF, datasourceName });
    return change ? [change.parts] : [];
  });
