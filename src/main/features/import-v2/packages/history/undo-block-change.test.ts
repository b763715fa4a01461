/*
 * Runs the statements of `undoBlockChange` on rows of a temporary database and checks that only
 * what a change names is taken back. The table of cases after it covers the records that are
 * refused, by the kind of error and by its message.
 */
import { expect, it } from "vitest";
import { openTempDatabase, tempDbBlock } from "../../framework/testing/open-temp-database.ts";
import { undoBlockChange } from "./undo-block-change.ts";

const modified = (...changes: readonly object[]) => ({
  sourceUid: "a",
  diff_type: "modified",
  changes: JSON.stringify(changes),
});
/**
 * The default new value differs from the old ones used here, so that a change counts as real
 * unless a test makes both equal.
 */
const change = (property: string, oldValue: unknown, newValue: unknown = "new") => ({
  property,
  oldValue,
  newValue,
});

it("takes back exactly what changed", async () => {
  const tempDb = await openTempDatabase();
  // The name "b" stands twice, so undoing its addition has to remove both rows, which leaves a
  // count of 1.
  await tempDb.insertNewStateBlocksBatch([
    tempDbBlock("a", { container: "x" }),
    tempDbBlock("b"),
    tempDbBlock("b"),
  ]);
  const before = tempDb.get("SELECT * FROM new_state WHERE source_uid = 'a'");
  const undo = (record: Record<string, string>) => {
    const statement = undoBlockChange(record);
    if (statement) tempDb.run(statement.sql, ...statement.args!);
  };
  undo(modified(change("content", null, null)));
  undo({ sourceUid: "a", diff_type: "unchanged" });
  expect(tempDb.get("SELECT * FROM new_state WHERE source_uid = 'a'")).toEqual(before);

  // Content is listed twice and the later entry wins. Its single space must survive, since only an
  // empty value is replaced by the default.
  undo(
    modified(
      change("content", "first"),
      change("is_entry", true),
      change("container", null),
      change("content", " "),
    ),
  );
  const after = tempDb.get("SELECT * FROM new_state WHERE source_uid = 'a'");
  expect(after).toEqual({ ...(before as object), content: " ", is_entry: 1, container: null });
  undo({ sourceUid: "b", diff_type: "added" });
  expect(await tempDb.getNewStateCount()).toBe(1);
});

/**
 * A message is matched by a part of it, so the list of names may stop early.
 */
const UNKNOWN = "Comparable properties are: content, mtime, structure_type, container, sequence, is_boundary";
it.each([
  [modified(), "Modified row for source_uid='a' has no property changes"],
  [{ ...modified(), changes: " " }, "has no property changes"],
  [{ ...modified(), changes: "{}" }, "Malformed 'changes' for source_uid='a': expected a JSON array."],
  [{ ...modified(), changes: "[" }, "Failed to parse 'changes' JSON for source_uid='a': "],
  [modified(change("ctime", 1)), `Unknown property 'ctime' in modified row for source_uid='a'. ${UNKNOWN}`],
  [{ sourceUid: "a", diff_type: "deleted" }, "Cannot resurrect deleted block source_uid='a'"],
  [{ sourceUid: "a", diff_type: "moved" }, "Unknown diff_type='moved' for source_uid='a'."],
])("refuses what it can't undo (%j)", (record, message) => {
  // One call checks the kind of error, the other its text.
  expect(() => undoBlockChange(record)).toThrow(expect.objectContaining({ name: "BackwardDeltaError" }));
  expect(() => undoBlockChange(record)).toThrow(message);
});
