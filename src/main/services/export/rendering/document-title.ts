import type { DocumentRow } from "../working-database/rows.ts";
import { isKnownByTitle } from "./is-known-by-title.ts";
import { resolveProjectionTitle } from "./projection/projection-metadata.ts";

/** As long as note apps take it. */
const WHOLE_TITLE = /^.{1,255}$/;

/** The name that the source gave the root. Where that is a mere number, people know it by what it is about. */
export function documentTitle(root: DocumentRow): string {
  if (!isKnownByTitle(root)) return root.source_uid;
  const text = root.content.trim();
  return WHOLE_TITLE.test(text) ? text : resolveProjectionTitle(root);
}
