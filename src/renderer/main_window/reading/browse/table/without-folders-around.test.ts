/*
 * Checks which folders `withoutFoldersAround` leaves in a selection, by words and by time.
 */
import { expect, it } from "vitest";
import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";
import { withoutFoldersAround } from "./without-folders-around.ts";

const row = (sourceUid: string, idPath: readonly string[], isEntry = true) =>
  ({
    sourceUid,
    idPath,
    isEntry,
    datastoreId: 1,
    container: 1,
    metadata: { shape: [0, 0, "folder"] },
  }) as unknown as UiBlock;
const ROWS = [row("letters", ["top"], false), row("rent", ["top", "letters"]), row("jam", ["top"], false)];

// By "content", "letters" goes because the path of "rent" names it, while "jam" is in no path and
// stays. By "editedTime", both folders go since an entry is there.
it.each([
  ["that was found by its name alone", "content", ["rent", "jam"]],
  ["and nothing of one that was found by its time", "editedTime", ["rent"]],
])("takes all of a folder %s", (_, field, expected) => {
  const taken = withoutFoldersAround(ROWS, [{ field }]);
  expect(taken.map(({ sourceUid }) => sourceUid)).toEqual(expected);
});
