import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { isRepair } from "../is-repair.ts";
import { noteKept } from "./note-kept.ts";
import { isMessage, placeMessages } from "./place-messages.ts";
import { getReadState, isOfFiles } from "./read-state.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";

/** Their exports hold all of an account as it was on one day. */
const KINDS_OF_ACCOUNTS: ReadonlySet<string | undefined> = new Set([
  "chatgpt",
  "claude",
  "telegram",
  "x-twitter",
]);

const IS_OLDER_EXPORT = `
  SELECT (SELECT max(mtime) FROM new_state) < (SELECT max(mtime) FROM previous_state) AS isOlder`;

const IS_EARLIER = `(
  :isOlderState OR iif(new.mtime = 0 OR new.mtime = old.mtime, :isOlder, new.mtime < old.mtime))`;

const latestIn = (state: "previous_state" | "new_state") => `(
  WITH RECURSIVE part (uid, mtime) AS (
    SELECT entry, 0
    UNION
    SELECT text.source_uid, text.mtime FROM part CROSS JOIN ${state} AS text ON text.container = part.uid
    WHERE NOT text.is_entry
  )
  SELECT max(mtime) FROM part)`;

// Not every text that was added, changed or taken away moves the date of its entry.
const FIND_EARLIER = `
  CREATE TEMP TABLE earlier AS
  SELECT source_uid AS uid FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
  WHERE old.is_entry AND ${IS_EARLIER}
  UNION
  SELECT entry FROM changed_entry
  CROSS JOIN previous_state AS old ON old.source_uid = entry CROSS JOIN new_state AS new ON new.source_uid = entry
  WHERE new.mtime = old.mtime AND ${latestIn("new_state")} < ${latestIn("previous_state")}`;

// Messages are compared one by one. Those that the vault lacks come in.
const REMOVE_EARLIER = `
  DELETE FROM new_state WHERE source_uid IN (
    WITH RECURSIVE part (uid) AS (
      SELECT uid FROM earlier
      UNION
      SELECT new.source_uid FROM part CROSS JOIN new_state AS new ON new.container = part.uid
      LEFT JOIN previous_state AS old ON old.source_uid = new.source_uid
      WHERE NOT new.is_entry AND (
        :isOlderState OR NOT (${isMessage("new")} AND (old.id IS NULL OR new.mtime > old.mtime)))
    )
    SELECT uid FROM part
  )`;

const SELECT_LATER = `
  WITH RECURSIVE part (uid) AS (
    SELECT uid FROM earlier
    UNION
    SELECT old.source_uid FROM part CROSS JOIN previous_state AS old ON old.container = part.uid
    WHERE NOT old.is_entry AND NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
  )
  SELECT uid AS source_uid FROM part`;

// What holds others, such as a project, stays for what the export adds to it.
const KEEP_HOLDERS = `
  UPDATE new_state SET content = old.content, mtime = old.mtime, metadata = old.metadata
  FROM (
    SELECT new.id AS holder, old.* FROM previous_state AS old CROSS JOIN new_state AS new USING (source_uid)
    WHERE NOT old.is_entry AND old.container IS NULL AND ${IS_EARLIER}
  ) AS old
  WHERE new_state.id = holder`;

/**
 * A newer state of an entry replaces an older one, never the other way. What has no date counts as newer, but in the exports
 * of an account, as old as these. `changed_entry` lists what differs in its texts. Of an older state of notes, which have no
 * date, nothing counts that the vault has.
 */
export function keepLaterStates(context: PipelineContext): void {
  const { tempDb, refs } = context;
  const mayBeOlder = KINDS_OF_ACCOUNTS.has(refs.datasourceName) && !isRepair(context);
  const isOlder = mayBeOlder
    ? (tempDb.get<{ isOlder: number }>(IS_OLDER_EXPORT)!.isOlder ?? 0)
    : Number(getReadState(context)?.isOlder === true);
  // The vault knows the date of each file itself.
  const ages = { isOlder, isOlderState: Number(!mayBeOlder && isOlder === 1 && !isOfFiles(context)) };
  tempDb.run(KEEP_HOLDERS, ages);
  tempDb.run(FIND_EARLIER, ages);
  if (tempDb.get("SELECT 1 FROM earlier LIMIT 1")) {
    tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
    tempDb.run(REMOVE_EARLIER, { isOlderState: ages.isOlderState });
    takeOverBlocks(tempDb, SELECT_LATER, [], () => {
      placeMessages(context);
      noteKept(context);
    });
  }
  tempDb.run("DROP TABLE temp.earlier");
}
