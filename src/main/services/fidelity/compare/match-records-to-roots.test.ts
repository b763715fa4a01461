/*
 * Checks how records of a source are paired with the blocks of a vault, using small made-up
 * records and rows. The rows are assembled into a tree first, and the matching is then reduced to
 * ids that a failing test can print readably. The tests differ in which likeness has to decide:
 * title, time with title, path, or time alone.
 */
import { expect, it } from "vitest";
import type { SourceRecord } from "../inventory/source-inventory.ts";
import { assembleBlockTree } from "../vault/assemble-block-tree.ts";
import type { BlockTreeRow } from "../vault/block-tree.ts";
import { matchRecordsToRoots } from "./match-records-to-roots.ts";

const record = (id: string, title: string, created?: number): SourceRecord => ({
  id,
  title,
  contentChars: 0,
  tags: [],
  resourceCount: 0,
  elements: {},
  timestamps: created === undefined ? {} : { created },
  attributes: { _rawContent: "" },
});

/**
 * A ctime of 0 gives no key where the time alone decides, so rows without a time are not paired by
 * it.
 */
const row = (_id: number, source_uid: string, content: string, fields: Partial<BlockTreeRow> = {}) => ({
  _id,
  source_uid,
  content,
  sequence: _id,
  container: null,
  is_boundary: 1,
  structure_type: "sequence",
  metadata: "{}",
  ctime: 0,
  mtime: 0,
  annotations_blocks: "",
  annotations_marks: "",
  ...fields,
});

function match(records: readonly SourceRecord[], rows: readonly BlockTreeRow[], sourcePath = "/source") {
  const { matched, unmatchedRecords, unmatchedBlocks } = matchRecordsToRoots(
    records,
    assembleBlockTree(rows),
    sourcePath,
  );
  // Pairs and lost ids follow the order of the records, not that of the rows.
  return {
    pairs: matched.map((pair) => `${pair.record.id} = ${pair.block.block.source_uid}`),
    lost: unmatchedRecords.map(({ id }) => id),
    foreign: unmatchedBlocks.map(({ block }) => block.source_uid),
  };
}

// Both titles become the key "notes", and a block can be taken only once, so the earlier record
// gets it.
it("leaves the second of two records without a block when there is only one", () => {
  const records = [record("first", "Notes"), record("second", "notes ")];
  expect(match(records, [row(1, "a", "Notes"), row(2, "b", "Other")])).toEqual({
    pairs: ["first = a"],
    lost: ["second"],
    foreign: ["b"],
  });
});

// Time and title are tried together before the title alone. Otherwise mail-1 would take a block
// that belongs to mail-2 or mail-3.
it("finds the right one of many mails with the same subject, even when one is lost", () => {
  const records = [1, 2, 3].map((time) => record(`mail-${time}`, "Re: hello", time));
  const rows = [3, 2].map((time) => row(time, `at-${time}`, "Re: hello", { ctime: time }));
  expect(match(records, rows)).toEqual({
    pairs: ["mail-2 = at-2", "mail-3 = at-3"],
    lost: ["mail-1"],
    foreign: [],
  });
});

// Both titles become "plans", but cutting "/source" off the ids leaves the very paths that the
// blocks have as source_uid.
it("tells files of the same name apart by their folders", () => {
  const records = [record("/source/Plans.md", "Plans.md"), record("/source/old/Plans.md", "Plans.md")];
  const rows = [row(1, "old/Plans.md", "Plans"), row(2, "Plans.md", "Plans")];
  expect(match(records, rows).pairs).toEqual([
    "/source/Plans.md = Plans.md",
    "/source/old/Plans.md = old/Plans.md",
  ]);
});

// The folder itself must not turn up among the foreign blocks either.
it("looks for chats in the folders that importers put them into", () => {
  const folder = { metadata: JSON.stringify({ entity: { type: "Collection" } }) };
  const rows = [row(1, "groups", "Groups", folder), row(2, "chat", "Family", { container: 1 })];
  expect(match([record("7", "Family")], rows)).toEqual({ pairs: ["7 = chat"], lost: [], foreign: [] });
});

// "untitled email" and "no subject" share nothing, so only the last likeness, the time 5, can pair
// them.
it("finds what got its title from the importer by its time", () => {
  const rows = [row(1, "a", "No subject", { ctime: 5 })];
  expect(match([record("mail-0", "Untitled Email", 5)], rows).pairs).toEqual(["mail-0 = a"]);
});
