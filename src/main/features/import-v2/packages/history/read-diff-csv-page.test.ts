import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { readBookmarkedDiffPage } from "./read-diff-csv-page.ts";

/** The changes of a second event, with a gap in the file that takes no room on the disk. */
function writeChanges(position: number) {
  const datastoreDir = tempFolder();
  const folder = join(datastoreDir, "events/2");
  mkdirSync(folder, { recursive: true });
  const file = openSync(join(folder, "blocks_diff.csv"), "w");
  writeSync(file, "sourceUid,content\nfirst,Monday\n");
  writeSync(file, "last,Friday\n", position);
  closeSync(file);
  return { datastoreDir, eventSequence: 2, pageSize: 1 };
}

it("reads changes of more than 2 GiB", async () => {
  const position = 3 * 2 ** 30;
  const request = writeChanges(position);
  const { bookmark, page } = await readBookmarkedDiffPage(request);
  expect(page).toMatchObject({ found: true, rows: [{ sourceUid: "first" }], hasMore: true });
  const next = await readBookmarkedDiffPage({
    ...request,
    pageOffset: 1,
    bookmark: bookmark && { ...bookmark, position },
  });
  expect(next.page).toMatchObject({ found: true, rows: [{ sourceUid: "last", content: "Friday" }] });
});
