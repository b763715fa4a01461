import { parseRecord } from "../../../../../shared/values.ts";
import type { DocumentRow } from "../working-database/rows.ts";

/** What the page of an entry is called in Roam, where links find it by that. */
export function titlePage({
  metadata,
  content,
  source_uid,
}: Pick<DocumentRow, "metadata" | "content" | "source_uid">): string {
  const { title, pageTitle } = parseRecord(metadata) ?? {};
  for (const name of [title, pageTitle, content.split("\n", 1)[0]]) {
    if (typeof name === "string" && name !== "") return name;
  }
  return source_uid;
}
