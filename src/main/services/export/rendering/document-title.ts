import type { DocumentRow } from "../working-database/rows.ts";
import { GENERATED_UID } from "./generate-filename.ts";
import { resolveProjectionTitle } from "./projection/projection-metadata.ts";

/** The name that the source gave the root. Where that is a mere number, people know it by what it is about. */
export function documentTitle(root: DocumentRow): string {
  return GENERATED_UID.test(root.source_uid) ? resolveProjectionTitle(root) : root.source_uid;
}
