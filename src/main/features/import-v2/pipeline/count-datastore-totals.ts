/*
 * Walks `new_state` in pages by rising id and adds up blocks, words and characters in TypeScript,
 * the words with the shared `countWords`. `lastId` carries the position from one page to the next.
 */
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { countWords } from "../../../libs/count-words.ts";
import type { NewStateRow } from "../framework/new-state-row.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";

type NewStateText = Pick<NewStateRow, "id" | "content" | "container">;

/** What a datastore holds after an import, the blocks that did not change included. */
export function countDatastoreTotals({ tempDb }: PipelineContext): ImportStatistics["datastore"] {
  const totals = { rootBlockCount: 0, blockCount: 0, wordCount: 0, charCount: 0 };
  let lastId: number | undefined = 0;
  while (lastId !== undefined) {
    const page: NewStateText[] = tempDb.page(
      `SELECT id, content, container FROM new_state NOT INDEXED WHERE id > ? ORDER BY id`,
      lastId,
    );
    for (const { content, container } of page) {
      totals.blockCount += 1;
      totals.rootBlockCount += container === null ? 1 : 0;
      totals.wordCount += countWords(content);
      // Counts UTF-16 units, so a character such as 😀 counts as two.
      totals.charCount += content.length;
    }
    // An empty page has no last row, so this becomes undefined and ends the loop; a short page
    // still leads to one more query.
    lastId = page.at(-1)?.id;
  }
  return totals;
}
