import type { DocumentRow } from "../working-database/rows.ts";

const GENERATED_UID = /^[\da-f-]{20,}$/i;
const NOTE_OR_MESSAGE = /"entity":\{"type":"(?:Note|Message)"/;
const FILE_NAME = /\.\w{1,8}$/;

/** Whether the name that the source gave a root is made of mere numbers, which tell people nothing. */
export function isKnownByTitle({
  source_uid,
  metadata,
}: Pick<DocumentRow, "source_uid" | "metadata">): boolean {
  if (GENERATED_UID.test(source_uid)) return true;
  return NOTE_OR_MESSAGE.test(metadata ?? "") && !FILE_NAME.test(source_uid);
}
