import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { firstLine } from "../../shared/first-line.ts";

export const UNREAD_KEPT = "UNREAD_KEPT";

/** Of blocks that are there in the source, but could not be read. */
export function tellOfUnread(context: PipelineContext, count: number): void {
  if (count === 0) return;
  const blocks = count === 1 ? "1 block was" : `${count} blocks were`;
  context.pushWarning({
    stage: "diff",
    code: UNREAD_KEPT,
    message: `${blocks} kept as before, since the source could not be read there`,
    details: { count },
  });
}

// A text has no name: that is the one of its entry.
const SELECT_ENTRY = `
  WITH RECURSIVE above (source_uid, depth) AS (
    SELECT :uid, 0
    UNION
    SELECT old.container, depth + 1 FROM above CROSS JOIN previous_state AS old USING (source_uid)
    WHERE NOT old.is_entry AND NOT old.is_boundary AND old.container IS NOT NULL
  )
  SELECT content FROM above CROSS JOIN previous_state USING (source_uid) ORDER BY depth DESC LIMIT 1`;

// A chat may have very many texts.
const selectNamed = (selectKept: string) => `
  SELECT iif(NOT is_entry AND NOT is_boundary AND container IS NOT NULL, container, source_uid) AS uid
  FROM (${selectKept}) CROSS JOIN previous_state USING (source_uid) GROUP BY uid ORDER BY min(source_uid)`;

/** Names what the update doesn't hold, by the blocks that `selectKept` gives. */
export function nameKept(
  context: PipelineContext,
  selectKept: string,
  ...parameters: readonly unknown[]
): void {
  if (context.refs.eventType !== "update") return;
  const { tempDb } = context;
  for (const { uid } of tempDb.all<{ uid: string }>(selectNamed(selectKept), ...parameters)) {
    context.noteMissingPart(firstLine(tempDb.get<{ content: string }>(SELECT_ENTRY, { uid })!.content));
  }
}
