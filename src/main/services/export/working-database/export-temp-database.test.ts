/*
 * Runs small hand-made trees and references through a database opened by `openExport`, then checks
 * the order of blocks, the computed places and the counts of references. Both tests store blocks
 * first, since trees and references are worked out from stored rows.
 */
import { expect, it } from "vitest";
import { openExport } from "../testing/open-export.ts";
import type { NewSourceBlock } from "./rows.ts";

/**
 * The uid derives from the id, so block 2 can be referred to as "uid-2". Without a container the
 * block is a root.
 */
function block(_id: number, container: number | null = null, sequence = 0): NewSourceBlock {
  const texts = { annotations_text: null, annotations_blocks: null, annotations_marks: null, metadata: null };
  return {
    _id,
    source_uid: `uid-${_id}`,
    content: "",
    container,
    sequence,
    ctime: null,
    mtime: null,
    ...texts,
  };
}

it("keeps contents with their containers, although imported siblings often have equal numbers", async () => {
  const { tempDb } = (await openExport()).context;
  // Blocks 3 and 4 share container 1 and sequence -1, so only their ids can tell 5's parent from
  // 6's in the order.
  const blocks = [
    block(1, 9, 10),
    block(2, 9, 2),
    block(3, 1, -1),
    block(4, 1, -1),
    block(5, 3),
    block(6, 4),
  ];
  await tempDb.insertSourceBlocksBatch([block(9), ...blocks, block(10, null, 1)]);
  await tempDb.computeTreeMetadata();
  const tree = await tempDb.loadTree(9);
  // Block 2 with sequence 2 precedes block 1 with sequence 10, although its id is higher.
  expect(tree.map(({ _id }) => _id)).toEqual([9, 2, 1, 3, 5, 4, 6]);
  expect([...tempDb.iterateDocument(9)].map(({ _id }) => _id)).toEqual(tree.map(({ _id }) => _id));
  expect(tree.at(-1)).toMatchObject({
    depth: 3,
    tree_depth: 3,
    root_id: 9,
    path: "0000000000/0000000010/-000000001/0000000000",
  });
  expect(await tempDb.getRootBlockIds()).toEqual([9, 10]);
  // Block 20 alone would be fine, but the missing container 99 undoes the whole batch.
  await expect(tempDb.insertSourceBlocksBatch([block(20), block(21, 99)])).rejects.toThrow("FOREIGN KEY");
  expect(await tempDb.loadTree(20)).toEqual([]);
});

it("resolves the references whose targets are exported", async () => {
  const { tempDb } = (await openExport()).context;
  // Two blocks bear "uid-2"; the lower id, 2, becomes the target.
  await tempDb.insertSourceBlocksBatch([block(1), block(2), { ...block(3), source_uid: "uid-2" }]);
  const reference = {
    source_block_id: 1,
    reference_type: "wikilink",
    reference_content: "",
    status: "PENDING",
  } as const;
  await tempDb.insertReferencesBatch([
    { ...reference, reference_id: "a", target_block_uid: "uid-2" },
    { ...reference, reference_id: "b", target_block_uid: "elsewhere" },
  ]);
  expect(await tempDb.resolveReferencesIntraExport()).toBe(1);
  expect(tempDb.execute("select target_block_id AS id from block_references")).toEqual([
    { id: 2 },
    { id: null },
  ]);
  expect(await tempDb.markUnresolvableReferences()).toBe(1);
  expect(await tempDb.getReferenceStats()).toEqual({ pending: 0, resolved: 1, unresolvable: 1, deferred: 0 });
});
