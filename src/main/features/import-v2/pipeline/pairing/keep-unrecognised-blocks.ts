import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { tellOfKept } from "../keep-unread-blocks.ts";
import { takeOverBlocks } from "../take-over-blocks.ts";

const SELECT_UNRECOGNISED = `
  SELECT old.source_uid FROM previous_state AS old
  WHERE (old.is_entry OR old.is_boundary)
    AND NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
    AND file_name_in(old.source_uid) IN (
      SELECT file_name_in(source_uid) FROM unread
      WHERE NOT is_beginning AND NOT is_unchanged
        AND NOT EXISTS (SELECT 1 FROM previous_state AS known WHERE known.source_uid = unread.source_uid)
    )`;

/** Keeps what is gone while a new file of the same name can't be read: it may be the same. */
export function keepUnrecognisedBlocks(context: PipelineContext): void {
  const { tempDb } = context;
  if (!tempDb.get("SELECT 1 FROM unread WHERE NOT is_beginning AND NOT is_unchanged LIMIT 1")) return;
  tellOfKept(context, takeOverBlocks(tempDb, SELECT_UNRECOGNISED));
}
