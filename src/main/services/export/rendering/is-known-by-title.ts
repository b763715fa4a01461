import type { DocumentRow } from "../working-database/rows.ts";

const GENERATED_UID = /^[\da-f-]{20,}$/i;
const NOTE = /"entity":\{"type":"Note"/;
const FILE_NAME = /\.\w{1,8}$/;

/** Whether the name that the source gave a root is a mere number, which tells people nothing. */
export function isKnownByTitle({
  source_uid,
  metadata,
}: Pick<DocumentRow, "source_uid" | "metadata">): boolean {
  return GENERATED_UID.test(source_uid) || (NOTE.test(metadata ?? "") && !FILE_NAME.test(source_uid));
}
