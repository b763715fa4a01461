/*
 * Turns a stored page of differences into one that people can read. The page is fetched by its
 * bookmark, and each row's content is then rendered for its datasource. For a changed row, the
 * former state is rebuilt by undoing the recorded changes and rendered in the same way, so that
 * both sides compare as readable text.
 */
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import {
  type BookmarkedPage,
  type BookmarkedRequest,
  readBookmarkedDiffPage,
} from "../../../features/import-v2/packages/history/read-diff-csv-page.ts";
import { parseChanges, toReadable, undoChanges } from "../review/to-readable.ts";

export interface DiffPageTask extends BookmarkedRequest {
  readonly datasourceName: string;
}

/** One page of what an event has changed, with each text as one reads it. Of changed metadata, only that is told. */
export async function readReadableDiffPage({
  datasourceName,
  ...request
}: DiffPageTask): Promise<BookmarkedPage> {
  const { page, bookmark } = await readBookmarkedDiffPage(request);
  if (!page.found) return { page };
  const rows = page.rows.map((row) => describeRow(row, datasourceName));
  // The bookmark is left out altogether when there is none, rather than set to undefined.
  return { page: { ...page, rows }, ...(bookmark && { bookmark }) };
}

function describeRow(row: DiffRecord, datasourceName: string): DiffRecord {
  const content = toReadable(row, datasourceName);
  if (!row.changes) return { ...row, content };
  const changes = parseChanges(row.changes);
  const oldValue = toReadable(undoChanges(row, changes), datasourceName);
  // The recorded content change gives way to the readable pair, and is dropped if both texts read
  // the same. If nothing else has changed then, the result is "[]".
  const told = [
    ...(oldValue === content ? [] : [{ property: "content", oldValue, newValue: content }]),
    ...changes.flatMap((change) => {
      if (change.property === "content") return [];
      return change.property === "metadata" ? { property: "metadata" } : change;
    }),
  ];
  return { ...row, content, changes: JSON.stringify(told) };
}
