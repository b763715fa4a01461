import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";

const TURNS: ReadonlySet<unknown> = new Set([
  "turn",
  "user_turn",
  "assistant_turn",
  "thinking",
  "assistant_thinking",
]);

/** Stands for the text of a turn that only has files. */
const NO_TEXT = /^<\w+_message>$/;

/** Whether the block is a turn of a conversation with an assistant that only says how the texts below it begin. */
export function repeatsTextsBelow({ content = "", metadata }: DiffRecord): boolean {
  if (NO_TEXT.test(content)) return false;
  const { entity, processed_data } = parseRecord(metadata) ?? {};
  if (!isRecord(entity) || entity.type !== "Turn" || !isRecord(processed_data)) return false;
  // A plain question to a coding assistant is a single block.
  return TURNS.has(processed_data.blockType) && processed_data.fastPath === undefined;
}
