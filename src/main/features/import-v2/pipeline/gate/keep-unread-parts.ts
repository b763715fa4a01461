import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { judgeMissing, selectMissing } from "./judge-missing.ts";
import { placeMessages } from "./place-messages.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";
import { tellOfUnread } from "./tell-of-kept.ts";

const HAS_TOLD = "SELECT 1 FROM source_part WHERE state = ? LIMIT 1";

// A folder stays with what lies in it.
const SELECT_UNCHANGED = selectMissing(`(is_unchanged OR may_be_unchanged AND NOT is_read AND (
  is_entry OR NOT EXISTS (SELECT 1 FROM previous_state AS child WHERE child.container = uid)))`);

/** Takes over what the importer knows to be as before, and needn't have read. */
export function keepUnchangedParts({ tempDb }: PipelineContext): void {
  if (!tempDb.get(HAS_TOLD, "unchanged")) return;
  judgeMissing(tempDb, () => takeOverBlocks(tempDb, SELECT_UNCHANGED));
}

/** Takes over what is there in the source, but could not be read. It can't be what has got another name. */
export function keepUnreadParts(context: PipelineContext): void {
  const { tempDb } = context;
  if (!tempDb.get(HAS_TOLD, "unread")) return;
  judgeMissing(tempDb, () => {
    const unread = takeOverBlocks(tempDb, selectMissing("is_unread"), [], () => placeMessages(context));
    tellOfUnread(context, unread);
  });
}
