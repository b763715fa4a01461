import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { takeOverBlocks, withAllBelow } from "./take-over-blocks.ts";
import { tellOfUnread } from "./tell-of-kept.ts";

const SELECT_UNRECOGNISED = `
  SELECT old.source_uid FROM previous_state AS old
  WHERE (old.is_entry OR old.is_boundary)
    AND NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
    AND file_name_in(old.source_uid) IN (
      SELECT file_name_in(name) FROM source_part
      WHERE kind = 'block' AND state = 'unread'
        AND NOT EXISTS (SELECT 1 FROM previous_state AS known WHERE known.source_uid = name)
    )`;

/** Keeps what is gone while a new file of the same name can't be read: it may be the same. */
export function keepUnrecognisedBlocks(context: PipelineContext): void {
  const { tempDb } = context;
  if (!tempDb.get("SELECT 1 FROM source_part WHERE kind = 'block' AND state = 'unread' LIMIT 1")) return;
  tellOfUnread(context, takeOverBlocks(tempDb, withAllBelow(SELECT_UNRECOGNISED)));
}
