import type { PipelineContext } from "../../framework/pipeline-context.ts";
import type { ReadPlace } from "../followed-place.ts";
import { judgeMissing, selectMissing } from "./judge-missing.ts";
import { noteKept, noteOthers } from "./note-kept.ts";
import { isMessage, placeMessages } from "./place-messages.ts";
import { markKept, wasNeverAt } from "./places-of-entries.ts";
import { takeOverBlocks, withAllBelow } from "./take-over-blocks.ts";
import { prepareNames } from "./tell-of-kept.ts";
import type { MayGo } from "./what-may-go.ts";

const IS_ANY_MISSING = `
  SELECT 1 FROM (SELECT source_uid FROM previous_state EXCEPT SELECT source_uid FROM new_state) LIMIT 1`;

// What holds entries, such as a project, lies in none of them. All else that does is a part of its entry.
const FIND_MISSING = `
  CREATE TEMP TABLE missing AS
  WITH RECURSIVE holder (uid) AS (
    SELECT source_uid FROM previous_state WHERE container IS NULL AND NOT is_entry
    UNION
    SELECT child.source_uid FROM holder CROSS JOIN previous_state AS child ON child.container = uid
    WHERE NOT child.is_entry
  )
  SELECT source_uid, old.is_entry OR source_uid IN (SELECT uid FROM holder) AS is_whole
  FROM (SELECT source_uid FROM previous_state EXCEPT SELECT source_uid FROM new_state)
  CROSS JOIN previous_state AS old USING (source_uid)`;
const OF_MISSING = "FROM missing CROSS JOIN previous_state AS old USING (source_uid)";

const kindOf = (block: string) =>
  `coalesce(iif(json_valid(${block}.metadata), ${block}.metadata ->> '$.entity.type', NULL), '')`;

const SELECT_WHOLE = "SELECT source_uid FROM missing WHERE is_whole";
// An export without any project doesn't say that they are gone.
const SELECT_OTHER_KINDS = `
  SELECT source_uid ${OF_MISSING} WHERE is_whole AND ${kindOf("old")} NOT IN (
    SELECT ${kindOf("new_state")} FROM new_state WHERE is_entry OR is_boundary)`;
const SELECT_NEVER_THERE = `
  SELECT source_uid ${OF_MISSING} WHERE old.is_entry AND ${wasNeverAt("json_quote(?)", "old")}`;
// A folder stays with what lies in it.
const SELECT_NOT_READ = selectMissing(`NOT is_read AND (
  is_entry OR NOT EXISTS (SELECT 1 FROM previous_state AS child WHERE child.container = uid))`);
const SELECT_MESSAGES = `
  SELECT source_uid ${OF_MISSING}
  WHERE NOT is_whole AND ${isMessage("old")} AND old.container IN (SELECT source_uid FROM new_state WHERE is_entry)`;

const HAS_READ_ALL = `
  SELECT 1 FROM source_part WHERE state = 'read' AND name = '' AND kind = 'beginning' LIMIT 1`;

interface Verdict {
  readonly mayGo: MayGo;
  readonly place: ReadPlace | undefined;
  /** Whether what stays isn't at the place of the source. */
  readonly isElsewhere: boolean;
  /** Whether the import shows its entries as they are now. Otherwise, messages are missing only there. */
  readonly isPresent: boolean;
  readonly readFiles: readonly string[];
}

/** Takes over what the vault has and the import lacks, unless that may go. Texts go with the former state of their entry. */
export function keepMissing(
  context: PipelineContext,
  { mayGo, place, isElsewhere, isPresent, readFiles }: Verdict,
): void {
  const { tempDb } = context;
  if (!tempDb.get(IS_ANY_MISSING)) return;
  tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
  tempDb.run(FIND_MISSING);
  try {
    const nameKept = prepareNames(context);
    // Where the source follows another place from now on, nothing was seen there of what stays.
    const isMarked =
      isElsewhere && (mayGo === "nothing" || (mayGo === "all" && place?.noted?.path !== place?.path));
    const onKept = () => {
      nameKept();
      noteKept(context, readFiles);
      if (isMarked) markKept(context);
    };
    // Nobody misses there what was never there, such as the notes of another phone.
    if (mayGo === "of-place" || (mayGo === "nothing" && place?.isOfProgram)) {
      const where = place?.isOwn === false ? place.path : "";
      const others = takeOverBlocks(tempDb, withAllBelow(SELECT_NEVER_THERE), [where], () =>
        noteKept(context, readFiles),
      );
      if (others > 0) noteOthers(context);
    }
    // Other kinds don't tell what they have read to its end.
    const isToldOfParts = mayGo === "of-place" || (mayGo === "all" && place?.isOwn && place.isFollowed);
    if (isToldOfParts && !tempDb.get(HAS_READ_ALL)) {
      judgeMissing(tempDb, () => takeOverBlocks(tempDb, SELECT_NOT_READ, [], onKept));
    }
    if (mayGo === "all") takeOverBlocks(tempDb, withAllBelow(SELECT_OTHER_KINDS), [], onKept);
    if (mayGo === "nothing") takeOverBlocks(tempDb, withAllBelow(SELECT_WHOLE), [], onKept);
    if (!isPresent) {
      takeOverBlocks(tempDb, withAllBelow(SELECT_MESSAGES), [], () => {
        placeMessages(context);
        noteKept(context);
      });
    }
  } finally {
    tempDb.run("DROP TABLE temp.missing");
  }
}
